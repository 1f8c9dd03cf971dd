/*
 * Checks how entered values become output settings and a request, which template a reload selects,
 * and how prices and durations are worked out. Requests are tested by passing values through
 * resolveOutput and then creationRequest, the same path that the application takes. The fixtures
 * are shared: a model with full lists, a bare one without any, and a same-style template with two
 * slots.
 */
import { expect, test } from 'vitest';
import { estimateVideoCredits, type VideoGenerationTemplate } from '../../../../../common/api/creation';
import { allowedDurations, closestDuration } from './durations';
import { type CreationValues, creationRequest, firstValues, resolveOutput, startWithCatalogue, toggleKeyword } from './videoCreation';

const models = [
  { id: 'full', name: '', aspectRatios: ['9:16', '1:1'], resolutions: [{ id: '480P' }, { id: '1080P' }], durations: [4, 8] },
  { id: 'bare', name: '' },
];
const template = (fields: Partial<VideoGenerationTemplate> = {}) => ({ id: 't', name: '', ...fields });
const sameStyle = template({ templateType: 'same-style', slots: ['人物', '商品'], referenceVideoUrl: 'example', prompt: ' 脚本 ' });
/**
 * Written in reverse on purpose of the expectation below: the images have to come out by slot
 * index, as a and then b.
 */
const slotImages = { 1: 'b', 0: 'a' };
/**
 * One option is a plain string and the other an object with blanks around its name, so both forms
 * and the trimming are covered.
 */
const shots = { label: '镜头', selectionMode: 'single', options: ['推进', { name: ' 环绕 ' }] };

function requestOf(change: Partial<CreationValues>, chosen?: VideoGenerationTemplate) {
  const values = { ...firstValues, ...change };
  return creationRequest(values, chosen, resolveOutput(values, chosen, models));
}

// No model is chosen in firstValues, so the full model, being first, applies unless the template
// excludes it. The default ratio and duration aren't offered by that model, which lets the
// template's defaults show; an offered value of the user would win over them.
test.each([
  ['the first of what the model offers', {}, { aspectRatio: '9:16', resolution: '480P', durationSeconds: 4 }],
  ["the template's defaults", { defaultAspectRatio: '1:1', defaultDurationSeconds: 8 }, { aspectRatio: '1:1', durationSeconds: 8 }],
  ['the default values for a bare model', { supportedModelIds: ['bare'] }, { ratios: ['16:9', '9:16', '1:1'], durations: [5, 10] }],
  ['all ratios where none fits', { supportedAspectRatios: ['21:9'] }, { ratios: ['9:16', '1:1'] }],
  ['720P where no resolution fits', { supportedResolutions: ['4K'] }, { resolution: '720P' }],
])('the output takes %s', (_case, fields, output) => {
  expect(resolveOutput(firstValues, template(fields), models)).toMatchObject(output);
});

// In the first row a keyword is chosen, but without a template no group knows it and it doesn't
// count. The text of the second is one character too long, the third has only a last frame, and
// the fourth lacks the image of slot 0.
test.each([
  ['请输入视频生成要求或至少选择一个快捷关键词', { prompt: ' ', keywords: { 镜头: ['推进'] } }, undefined],
  ['视频生成要求不能超过 5000 字', { prompt: '茶'.repeat(5001) }, undefined],
  ['首尾帧模式请先上传首帧', { prompt: '茶', referenceMode: 'frames' as const, lastFrameUrl: 'z' }, undefined],
  ['请完成所有同款槽位图片', { slotImages: { 1: 'b' } }, sameStyle],
])('a creation is refused with %s', (problem, values, chosen) => {
  expect(requestOf(values, chosen)).toEqual({ problem });
});

test.each([
  [{ prompt: '换色' }, sameStyle, '【本次修改要求】换色\n\n【模板脚本】脚本'],
  [{}, { ...sameStyle, prompt: '' }, '请按该同款模板生成视频。'],
  [{}, { ...sameStyle, sameStyleMode: 'script' }, '请根据已上传的图片和你的要求，生成符合该同款模板风格的视频脚本。'],
])('a same-style creation sends its slots and example, whatever mode was chosen before (%#)', (values, chosen, prompt) => {
  // The frames mode and the user's own video are set to show that neither reaches the request of a
  // same-style template.
  expect(requestOf({ ...values, slotImages, referenceMode: 'frames', referenceVideoUrl: 'own' }, chosen)).toMatchObject({
    request: { prompt, referenceImages: ['a', 'b'], referenceImageLabels: ['人物', '商品'], referenceVideoUrl: 'example' },
  });
});

test('only the materials of the chosen mode and the keywords that the template knows are sent', () => {
  // The group allows a single choice, so 环绕 replaces 推进. The selection keeps 氛围, but the template
  // has no such group and the request leaves it out.
  const keywords = toggleKeyword({ 镜头: ['推进'], 氛围: ['清晨'] }, shots, '环绕');
  const values = { keywords, referenceImages: ['r'], referenceVideoUrl: 'v', firstFrameUrl: 'f' };
  const chosen = template({ promptKeywordGroups: [shots] });
  const output = { templateId: 't', modelId: 'full', prompt: '', aspectRatio: '9:16', resolution: '480P', durationSeconds: 4 };
  const common = { ...output, promptKeywordSelections: [{ label: '镜头', options: ['环绕'] }] };
  expect(requestOf(values, chosen)).toEqual({ request: { ...common, referenceImages: ['r'], referenceVideoUrl: 'v' } });
  // toEqual disregards undefined properties, so the absent last frame needn't be listed.
  expect(requestOf({ ...values, referenceMode: 'frames' }, chosen)).toEqual({
    request: { ...common, referenceImages: [], firstFrameUrl: 'f' },
  });
});

test('a reload returns to the featured template, unless slots hold images', () => {
  const catalogue = {
    templates: [sameStyle, template({ id: 'hero', defaultModelId: 'bare' })],
    models,
    scenario: { videoHeroTemplateId: 'hero' },
  };
  const values = { ...firstValues, templateId: 't', prompt: '茶' };
  // The hero's own default model wins over the first model of the catalogue, and the prompt
  // survives the change of template.
  expect(startWithCatalogue(values, catalogue)).toMatchObject({ templateId: 'hero', modelId: 'bare', prompt: '茶' });
  expect(startWithCatalogue({ ...values, slotImages }, catalogue)).toMatchObject({ templateId: 't', slotImages });
});

// 4 × 5 = 20 is raised to the minimum of 30, while 4 × 10 = 40 exceeds it, and 2.5 × 5 = 12.5 is
// rounded up to 13. Without a price per second the minimum is charged for each second, 30 × 5 =
// 150; a price of 0 counts as given and costs the minimum once.
test.each([
  [4, 30, 5, 30],
  [4, 30, 10, 40],
  [2.5, undefined, 5, 13],
  [undefined, 30, 5, 150],
  [0, 30, 9, 30],
])('a price of %s a second with a minimum of %s: %i seconds cost %i', (creditsPerSecond, minCredits, seconds, price) => {
  expect(estimateVideoCredits({ id: '', name: '', minCredits, resolutions: [{ id: 'r', creditsPerSecond }] }, 'r', seconds)).toBe(price);
});

test('a duration snaps to the closest allowed one, in a tie to the shorter', () => {
  // The repeated 4, the 0 and the 'x' drop out, and '15' becomes a number. 7 is three away from
  // both 4 and 10, hence 4; 8 is closer to 10.
  const allowed = allowedDurations([10, 4, 4, '15', 0, 'x']);
  expect([allowed, closestDuration(allowed, 7), closestDuration(allowed, 8)]).toEqual([[4, 10, 15], 4, 10]);
});
