import { drawPicture } from '../../drawPicture';
import { typeOf } from '../../fileTypes';
import { Refusal, type ServerKit } from '../../kit';
import { serveStored } from '../../storage';
import { makeWebm } from './makeWebm';

const framesPerSecond = 4;
const videoLongSide = 480;

function videoSize(aspectRatio: string) {
  const [across, down] = aspectRatio.split(':').map(Number);
  const evenPixels = (side: number) => 2 * Math.round((side / Math.max(across, down)) * (videoLongSide / 2));
  return { width: evenPixels(across), height: evenPixels(down) };
}

/** Draws the placeholder for a generated video: a sunrise with the given ratio and duration. */
export function drawVideo(caption: string, aspectRatio: string, seconds: number, variant = 0): Buffer {
  const count = seconds * framesPerSecond;
  const frames = Array.from({ length: count }, (_, index) =>
    drawPicture({ ...videoSize(aspectRatio), caption, variant, moment: index / count }),
  );
  return makeWebm(frames, 1000 / framesPerSecond);
}

export const drawCover = (caption: string, aspectRatio: string, variant = 0): Buffer =>
  drawPicture({ ...videoSize(aspectRatio), caption, variant }).toBuffer('image/png');

const samples = new Map<string, () => Buffer>();

/** Registers a template's picture or video, which is drawn on first request. Returns its server path. */
export function sample(name: string, draw: () => Buffer): string {
  let content: Buffer | undefined;
  samples.set(name, () => (content ??= draw()));
  return `/creation-samples/${name}`;
}

/** Copies a value, turning each sample path into an absolute URL of this server. */
export function withSampleUrls<Value>(kit: ServerKit, value: Value): Value {
  const isSample = (field: unknown) => typeof field === 'string' && field.startsWith('/creation-samples/');
  return JSON.parse(JSON.stringify(value), (_name, field) => (isSample(field) ? kit.origin() + field : field));
}

export function serveSamples(kit: ServerKit) {
  kit.on('GET /creation-samples/:name', ({ params: { name }, request }) => {
    const content = samples.get(name)?.();
    if (!content) throw new Refusal(404, '文件不存在或已被删除', 'NOT_FOUND');
    return serveStored({ id: name, name, type: typeOf(name), size: content.length, content }, request.headers.range);
  });
}
