import type { KnowledgeBase, KnowledgeSource, SourceFields } from '../../../api/library';
import { joinLines, splitListInput } from '../../../kit';
import { maxFileBytes, titleFromFileName } from '../../../shared/knowledgeUpload/fileRules';
import { type Location, toPlace } from './location';

export type FormType = 'file' | 'text' | 'url';
const formTypes: Record<string, FormType> = { link: 'url', url: 'url', image: 'file', file: 'file' };

export const toForm = (location: Location, source?: KnowledgeSource) => ({
  ...location,
  knowledgeBaseId: source?.knowledgeBaseId || location.knowledgeBaseId,
  sourceType: source ? (formTypes[source.sourceType] ?? 'text') : 'file',
  url: source?.url ?? '',
  title: source?.title ?? '',
  content: source?.content ?? '',
  tags: joinLines(source?.tags),
  isActive: source?.isActive ?? true,
  files: [] as File[],
});
export type ItemForm = ReturnType<typeof toForm>;

/** Fields of the other source types are not sent. */
export const switchType = (form: ItemForm, sourceType: FormType): Partial<ItemForm> => ({
  sourceType,
  url: sourceType === 'url' ? form.url : '',
  content: sourceType === 'text' ? form.content : '',
  files: sourceType === 'file' ? form.files : [],
});

export function addFiles({ files, title }: ItemForm, added: File[]): Partial<ItemForm> {
  const namesItem = files.length === 0 && added.length === 1 && !title.trim();
  return { files: [...files, ...added], title: namesItem ? titleFromFileName(added[0].name) : title };
}

/** A title that came from the removed file goes with it. */
export function removeFile({ files, title }: ItemForm, index: number): Partial<ItemForm> {
  const named = titleFromFileName(files[index].name) === title;
  return { files: files.filter((_, at) => at !== index), title: named ? '' : title };
}

export function canSave({ knowledgeBaseId, sourceType, title, content, url, files }: ItemForm, editing: boolean): boolean {
  if (!knowledgeBaseId) return false;
  if (sourceType === 'file' && !editing) return files.length > 0 && files.every(file => file.size <= maxFileBytes);
  return [title, { text: content, url, file: title }[sourceType]].every(text => text.trim());
}

export const toPayload = (form: ItemForm, bases: KnowledgeBase[], source?: KnowledgeSource): SourceFields => ({
  ...toPlace(form),
  sourceType: source?.sourceType ?? form.sourceType,
  scopeType: bases.find(({ id }) => id === form.knowledgeBaseId)?.type === 'design' ? 'design' : 'enterprise',
  url: form.sourceType === 'url' ? form.url.trim() : undefined,
  title: form.title.trim(),
  content: form.content.trim(),
  tags: splitListInput(form.tags),
  isActive: form.isActive,
});
