/*
 * Adds and edits knowledge sources, imports files in two steps, and runs recognition as a
 * background job. Uploads, image batches and approved imports go through addFile, which fills in
 * missing fields from the stored file. An import is first analyzed into a job with a preview, and
 * approval then creates the source and links it to that job. Recognition marks a source as
 * processing until the job's end callback writes a summary or an error status.
 */
import { type FileSourceFields, type KnowledgeSource, knowledgeTable } from '../../../../common/api/library';
import { company } from '../../company';
import { jobs } from '../../jobs';
import { Refusal, type ServerKit } from '../../kit';
import { askModel } from '../../model';
import { documentText, type ReadFile, readStored } from '../../storage';
import { teamRecords } from '../../teamRecords';
import { requiredName, type Shelf, type Shelves } from './shelves';

/**
 * Registering the job kind and starting a job both use this key, so they must stay the same.
 */
const recognition = 'knowledge-recognition';
/**
 * A function rather than a constant, so that each use gets the current time.
 */
const ready = () => ({ status: 'ready', syncStatus: 'indexed', updatedAt: new Date().toISOString() }) as const;
const isImage = (file: ReadFile) => file.type.startsWith('image/');

/** A document's text, or a placeholder with the file name if it has none. */
function textOf(file: ReadFile): string {
  // Picks the label for the placeholder, so an image a.png without text becomes [图片:a.png].
  const kind = isImage(file) ? '图片' : file.type.startsWith('video/') ? '视频' : '文件';
  return documentText(file).trim() || `[${kind}:${file.name}]`;
}

/** Summarizes a file. Without a model, the summary is the start of its text, or else its name and size. */
function summarize(file: ReadFile): Promise<string> {
  const text = documentText(file).trim();
  return askModel({
    task: '用一两句简体中文概括这份资料的内容。',
    text: `${file.name}\n${text.slice(0, 8000)}`,
    images: isImage(file) ? [`data:${file.type};base64,${file.content.toString('base64')}`] : [],
    read: answer => answer.trim(),
    // Collapses white space and keeps 120 characters. The size in the last resort is rounded up,
    // so 1,500 bytes reads as 2 KB.
    rules: () =>
      text.replace(/\s+/g, ' ').slice(0, 120) ||
      `${isImage(file) ? '图片' : '文件'}“${file.name}”，${Math.ceil(file.size / 1024)} KB，其中没有读到文字。`,
  });
}

/** Serves creating, editing and importing items, and content recognition. */
export function serveIntake(kit: ServerKit, shelves: Shelves) {
  const { sources } = shelves;
  // The sourceId is absent until the import is approved, which is how a repeated approval is
  // recognized.
  const imports = teamRecords<FileSourceFields & { id: string; sourceId?: string }>(kit, 'knowledge-imports', '导入任务');
  const startRecognition = recognitionJobs(kit, shelves);

  function addFile(
    shelf: Shelf,
    fields: Pick<FileSourceFields, 'filePath'> & Partial<FileSourceFields>,
    content?: string,
  ): KnowledgeSource {
    const file = readStored(kit, fields.filePath ?? '');
    // The title falls back to the file name without its last ending, so 报告.v2.pdf gives 报告.v2. A
    // name like .env would become empty that way, so the full name is used. Content passed by the
    // caller takes the place of the extracted text.
    return sources.add(shelf.owner, {
      ...shelf.place(fields.spaceId, fields.folderId),
      ...ready(),
      title: fields.title?.trim() || file.name.replace(/\.[^.]*$/, '') || file.name,
      sourceType: isImage(file) ? 'image' : 'file',
      content: content ?? textOf(file),
      tags: fields.tags ?? [],
      isActive: fields.isActive ?? true,
      filePath: fields.filePath,
      originalFileName: fields.originalFileName || file.name,
      fileSize: file.size,
      mimeType: fields.mimeType || file.type,
    });
  }

  kit.serve(knowledgeTable, {
    createKnowledgeSource(call) {
      const shelf = shelves.managing(call);
      const { spaceId, folderId, sourceType, scopeType, title, content, url, tags = [], isActive = true } = call.body;
      if (sourceType !== 'text' && sourceType !== 'url') throw new Refusal(400, '文件请通过上传添加', 'INVALID');
      // Called for its check alone: a url source needs its address and a text source its content,
      // and both are stored as they were sent.
      requiredName(sourceType === 'url' ? url : content, sourceType === 'url' ? '链接地址' : '内容');
      const fields = { sourceType, scopeType, title: requiredName(title, '资料标题'), content, url, tags, isActive };
      return { source: sources.add(shelf.owner, { ...shelf.place(spaceId, folderId), ...ready(), ...fields }) };
    },
    createKnowledgeSourceFromFile: call => ({ source: addFile(shelves.adding(call), call.body) }),
    createKnowledgeSourcesFromImages(call) {
      const shelf = shelves.adding(call);
      const { spaceId, folderId, imageUrls = [] } = call.body;
      // Check every URL first, so that an unknown one fails the request before anything is stored.
      for (const url of imageUrls) readStored(kit, url);
      return { sources: imageUrls.map(filePath => addFile(shelf, { spaceId, folderId, filePath })) };
    },
    updateKnowledgeSource(call) {
      const shelf = shelves.managing(call);
      const { id, title: oldTitle } = shelf.source(call.params.id);
      // The old title is the default, so an update that leaves the title out still passes
      // requiredName.
      const { spaceId, folderId, title = oldTitle, content, url, tags, isActive } = call.body ?? {};
      const fields = { title: requiredName(title, '资料标题'), content, url, tags, isActive, updatedAt: new Date().toISOString() };
      // The source is placed again only when a spaceId is sent.
      return { source: sources.change(shelf.owner, id, { ...fields, ...(spaceId && shelf.place(spaceId, folderId)) }) };
    },
    recognizeKnowledgeSource(call) {
      const shelf = shelves.managing(call);
      const source = shelf.source(call.params.id);
      if (!source.filePath) throw new Refusal(400, '这条资料没有可识别的文件', 'NO_FILE');
      // A request during a running recognition succeeds without starting a second job.
      if (source.status !== 'processing') startRecognition(shelf, source);
      return {};
    },

    analyzeKnowledgeImport(call) {
      const shelf = shelves.managing(call);
      // The result is dropped. The call stands here so that a placement it refuses stops the
      // request before an import job is stored.
      shelf.place(call.body.spaceId, call.body.folderId);
      const content = documentText(readStored(kit, call.body.filePath)).trim();
      // Stores the whole body, because approval later builds the source from these fields. No
      // source exists yet at this point.
      const { id, tags = [], title } = imports.add(shelf.owner, call.body);
      return { importJob: { id, tags }, preview: { title, content } };
    },
    approveKnowledgeImport(call) {
      const shelf = shelves.managing(call);
      const job = imports.find(shelf.owner, call.params.id);
      const { title, tags } = call.body;
      const content = requiredName(call.body.content, '解析内容');
      // A repeated approval, after a lost response, updates the item that the first one created.
      if (job.sourceId) return { source: sources.change(shelf.owner, job.sourceId, { title: title || undefined, tags, content }) };
      // The title and tags from the approval override those of the job, and the approved text is
      // stored instead of being extracted again.
      const source = addFile(shelf, { ...job, title, tags }, content);
      // Must follow addFile, since it stores the new source's id. Nothing is awaited in between,
      // so a second approval cannot slip in and create a duplicate.
      imports.change(shelf.owner, job.id, { sourceId: source.id });
      return { source };
    },
  });
}

function recognitionJobs(kit: ServerKit, { sources }: Shelves) {
  // Links each job to its team and source, because the callback below works from a job id and a
  // status.
  const pending = kit.records.list<{ jobId: string; teamId: string; sourceId: string }>('knowledge-recognitions');

  async function finish(teamId: string, sourceId: string, succeeded: boolean) {
    const team = company(kit).teamOf(teamId)!;
    try {
      // Sends a failed job to the same catch as an error while reading or summarizing, so each
      // ends in the error status.
      if (!succeeded) throw new Error('The job failed');
      const source = sources.find(team, sourceId);
      const file = readStored(kit, source.filePath ?? '');
      // Content that already exists is kept and only the summary is replaced. The status from
      // ready() ends the processing state.
      sources.change(team, sourceId, { summary: await summarize(file), content: source.content || textOf(file), ...ready() });
    } catch {
      sources.change(team, sourceId, { status: 'error' });
    }
  }

  jobs(kit).kind(recognition, {
    title: '识别资料内容',
    seconds: 2,
    failure: '资料解析失败',
    onChange({ id, status }) {
      const at = pending.findIndex(({ jobId }) => jobId === id);
      // Has to come before the splice, because an index of -1 would remove the last entry, which
      // belongs to another job.
      if (status === 'running' || at < 0) return;
      // Removing the entry means that a second end report for the same job finds nothing and is
      // ignored.
      const [{ teamId, sourceId }] = pending.splice(at, 1);
      void finish(teamId, sourceId, status === 'succeeded');
    },
  });

  return ({ owner }: Shelf, { id }: KnowledgeSource) => {
    // The entry must be in the list before the job reports its end, or onChange would skip it and
    // the source would stay in processing.
    pending.push({ jobId: jobs(kit).start(recognition).id, teamId: owner.id, sourceId: id });
    sources.change(owner, id, { status: 'processing' });
  };
}
