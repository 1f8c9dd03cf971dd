/*
 * Translates between a stored item and the values of its form. toForm fills in every field,
 * switchType and changeFiles return partial changes to merge into it, canSave decides whether it
 * may be submitted, and toPayload builds what is sent. Title and files are changed together,
 * because a title may come from a file's name.
 */
import type { KnowledgeBase, KnowledgeSource, SourceFields } from '../../../api/library';
import { joinLines, splitListInput } from '../../../kit';
import { maxFileBytes, titleFromFileName } from '../../../shared/knowledgeUpload/fileRules';
import { type Location, toPlace } from './location';

export type FormType = 'file' | 'text' | 'url';
/**
 * Stored types without an entry are edited as text, through the fallback in toForm.
 */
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
  ...changeFiles(form, sourceType === 'file' ? form.files : []),
});

/**
 * The new title depends on the files before the change, so both values are worked out from the
 * same form state.
 */
export const changeFiles = ({ files: before, title }: ItemForm, files: File[]): Partial<ItemForm> => ({
  files,
  title: titleAfter(title, before, files),
});

/** A title that came from a removed file is removed with it. A single new file names an item without a title. */
export function titleAfter(title: string, before: File[], files: File[]): string {
  // Files are compared by identity. Removing 报价.pdf clears the title 报价, but not a typed 春季报价.
  const isRemoved = before.some(file => !files.includes(file) && titleFromFileName(file.name) === title);
  const kept = isRemoved ? '' : title;
  // The file must be new: otherwise a title the user has emptied would be filled in again.
  const isNamed = !kept.trim() && files.length === 1 && !before.includes(files[0]);
  return isNamed ? titleFromFileName(files[0].name) : kept;
}

export function canSave({ knowledgeBaseId, sourceType, title, content, url, files }: ItemForm, editing: boolean): boolean {
  if (!knowledgeBaseId) return false;
  // One file over the limit blocks the whole selection.
  if (sourceType === 'file' && !editing) return files.length > 0 && files.every(file => file.size <= maxFileBytes);
  // When a file item is edited, the title is all that is needed, so it stands in for the second
  // text.
  return [title, { text: content, url, file: title }[sourceType]].every(text => text.trim());
}

/**
 * Sending the stored type keeps an item of type `image` from turning into `file`, which is how the
 * form shows it.
 */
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
