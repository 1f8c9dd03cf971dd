/*
 * Checks how offers, fitted choices and prices follow from a small catalogue.
 */
import { expect, test } from 'vitest';
import { fitChoices, fitCreationChoices, offeredSettings, pricePerImage } from './imageSettings';

/**
 * 1200x675 and 1600x900 share the ratio 16:9, so a match by ratio has to settle on the first. Only
 * 2K has a price of its own, and model b has none.
 */
const options = {
  imageModelOptions: [
    { id: 'a', name: 'A', creditsPerImage: 5, resolutions: [{ id: '1K' }, { id: '2K', creditsPerImage: 12 }] },
    { id: 'b', name: 'B', resolutions: [{ id: '4K' }] },
  ],
  sizes: [{ id: '800x800' }, { id: '1200x675' }, { id: '1600x900' }],
};
/**
 * Cases set just the fields they are about; the rest falls through to the options or the defaults.
 */
const template = (fields: object) => ({ id: 't', name: '模板', ...fields });
/**
 * 16x9 is no option id, so it can match only by ratio, and 7 is not a default count, which shows
 * that fitChoices leaves the count alone.
 */
const choices = { sizeId: '16x9', count: 7, modelId: 'a', resolutionId: '2K' };

// In the first row 0 and 12 fall outside 1..9 and the second 3 is a duplicate, which leaves 2 and
// 3.
test.each([
  ["the template's, in range and in order", [3, 0, 12, 2, 3], [1], [2, 3]],
  ["the server's", [], [4, 1], [1, 4]],
  ["none where the server's list is empty", [], [], []],
  ['the defaults when the server has no list', [], undefined, [1, 2, 4, 6, 9]],
])('the counts are %s', (_case, imageCountOptions, ofServer, counts) => {
  const catalogue = { template: template({ imageCountOptions }), options: { imageCountOptions: { options: ofServer } } };
  expect(offeredSettings(catalogue, '').counts).toEqual(counts);
});

// In the third row c is unlisted, so its resolution comes from b, the first model offered.
test.each([
  ['keeps what is offered, a size by its ratio', {}, { sizeId: '1200x675', modelId: 'a', resolutionId: '2K' }],
  ['follows its models and ratio', { modelIds: ['b'], aspectRatio: '3:4' }, { sizeId: '900x1200', modelId: 'b', resolutionId: '4K' }],
  ['takes a default model that is not listed', { modelIds: ['b'], defaultModelId: 'c' }, { modelId: 'c', resolutionId: '4K' }],
  ['follows its resolutions', { allowedResolutions: ['1K'] }, { resolutionId: '1K' }],
])('another template %s', (_case, fields, fitted) => {
  expect(fitChoices({ template: template(fields), options }, choices)).toMatchObject({ ...fitted, count: 7 });
});

test("a creation takes the template's count only where that is offered", () => {
  const countWith = (imageCount: number) => fitCreationChoices({ template: template({ imageCount }), options }, choices).count;
  expect([countWith(4), countWith(5)]).toEqual([4, 1]);
});

// 2K costs its own 12, 1K falls back to model a's 5, and model b has neither 2K nor a price.
test("the price is the resolution's, else the model's, else nothing", () => {
  const prices = [{}, { resolutionId: '1K' }, { modelId: 'b' }].map(change => pricePerImage({ options }, { ...choices, ...change }));
  expect(prices).toEqual([12, 5, 0]);
});
