/*
 * Checks how files are sorted into kinds and when a batch is refused. Nothing is read or uploaded,
 * so empty files with a name and type are enough.
 */
import { expect, test } from 'vitest';
import { addFiles, batchProblem, chosenFiles, initialIntakeSources } from './intakeSources';

const image = (name: string) => new File([''], name, { type: 'image/png' });
const pdf = new File([''], '简历.pdf');

test('dropped files are sorted by their order and type', () => {
  const dropped = addFiles(initialIntakeSources, 'dropZone', [image('a'), pdf, image('b'), image('c')]);
  // The second call holds no image, so bank card `d` stays.
  const sources = addFiles(addFiles(dropped, 'bankCard', [image('d')]), 'bankCard', [pdf]);
  expect(chosenFiles(sources).map(({ label, file }) => `${label} ${file.name}`)).toEqual([
    '身份证正面 a',
    '身份证反面 b',
    '银行卡 d',
    '毕业证书 c',
    '简历/资料 简历.pdf',
  ]);
  expect(addFiles(chosenFiles(sources)[0].without, 'dropZone', [image('e')]).identityFront?.name).toBe('e');
});

test('one unsuitable file, or one too many, rejects the batch', () => {
  // Overrides the size so that no 60 MB file has to be built.
  const huge = Object.defineProperty(image('huge'), 'size', { value: 60 * 1024 * 1024 });
  for (const unfit of [huge, new File([''], 'a.exe')]) expect(batchProblem(initialIntakeSources, [pdf, unfit])).toContain('不能超过 50MB');
  // 19 held plus one is exactly 20 and passes; plus two is 21.
  const nearlyFull = addFiles(initialIntakeSources, 'resumes', Array(19).fill(pdf));
  expect(batchProblem(nearlyFull, [pdf])).toBeUndefined();
  expect(batchProblem(nearlyFull, [pdf, pdf])).toBe('最多添加 20 个文件');
});
