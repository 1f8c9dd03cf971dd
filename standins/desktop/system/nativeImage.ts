/*
 * Holds a picture as encoded bytes or as a canvas, and decodes the bytes when its size or pixels
 * are first needed. Scaling and cropping draw into a new canvas and return a new image, so the
 * original keeps its content. Data that can't be decoded has the size zero, which is how `isEmpty`
 * recognizes it, and scaling or cropping such an image returns the image itself.
 */
import { readFileSync } from 'node:fs';
import type { Canvas, Image } from '@napi-rs/canvas';
import type { Rectangle, ResizeOptions, Size } from 'electron';
import { canvases } from './canvases';

/** A picture that is read, scaled and written synchronously. Like Electron's, it reads only PNG and JPEG. */
export class NativeImage {
  #picture?: Image | Canvas;

  constructor(private readonly encoded?: Buffer) {}

  /**
   * The canvas is kept, not copied, so drawing on it afterwards changes this image too.
   */
  static of(canvas: Canvas): NativeImage {
    const image = new NativeImage();
    image.#picture = canvas;
    return image;
  }

  isEmpty = () => this.getSize().width === 0;
  getSize(): Size {
    const { width = 0, height = 0 } = this.#open() ?? {};
    return { width, height };
  }
  resize({ width, height, quality = 'best' }: ResizeOptions): NativeImage {
    const own = this.getSize();
    if (!own.width) return this;
    // A side that is left out follows from the proportions: a picture of 200 by 100 resized to the
    // width 50 gets the height 100 * 50 / 200 = 25.
    const to = { width: width ?? (own.width * height!) / own.height, height: height ?? (own.height * width!) / own.width };
    return this.#drawn({ x: 0, y: 0, ...own }, to, quality);
  }
  crop(area: Rectangle): NativeImage {
    return this.isEmpty() ? this : this.#drawn(area, area, 'best');
  }
  /**
   * Bytes that are already PNG are returned as they came, without decoding and encoding them
   * again.
   */
  toPNG = () => (this.encoded && isPng(this.encoded) ? this.encoded : (this.toCanvas()?.toBuffer('image/png') ?? Buffer.alloc(0)));
  toJPEG = (quality: number) => this.toCanvas()?.toBuffer('image/jpeg', quality) ?? Buffer.alloc(0);
  toDataURL = () => `data:image/png;base64,${this.toPNG().toString('base64')}`;
  toBitmap = () => {
    const canvas = this.toCanvas();
    if (!canvas) return Buffer.alloc(0);
    const pixels = Buffer.from(canvas.getContext('2d').getImageData(0, 0, canvas.width, canvas.height).data);
    // The canvas delivers RGBA and the bitmap is BGRA, so the first and third byte of each pixel
    // change places: 10, 20, 30, 255 becomes 30, 20, 10, 255.
    for (let at = 0; at < pixels.length; at += 4) [pixels[at], pixels[at + 2]] = [pixels[at + 2], pixels[at]];
    return pixels;
  };

  #open() {
    // The signature is checked first, so other formats stay empty even if the drawing library
    // could read them.
    if (!this.#picture && this.encoded && (isPng(this.encoded) || isJpeg(this.encoded))) {
      const image = new (canvases().Image)();
      try {
        image.src = this.encoded;
      } catch {
        return undefined; // not a picture, or of a kind that cannot be read: an empty image
      }
      this.#picture = image;
    }
    return this.#picture;
  }
  /** To be drawn into another picture. */
  toCanvas(): Canvas | undefined {
    const picture = this.#open();
    // A canvas is recognized by its `getContext` and returned itself; a decoded image is first
    // drawn onto a new canvas.
    if (!picture?.width || 'getContext' in picture) return picture as Canvas | undefined;
    const canvas = canvases().createCanvas(picture.width, picture.height);
    canvas.getContext('2d').drawImage(picture, 0, 0);
    return canvas;
  }
  #drawn(from: Rectangle, to: Size, quality: string): NativeImage {
    // A canvas needs whole sides of at least one pixel. A picture of 300 by 1 scaled to the width
    // 100 would get the height 0.33, which rounds to 0 and is raised to 1.
    const canvas = canvases().createCanvas(Math.max(1, Math.round(to.width)), Math.max(1, Math.round(to.height)));
    const paper = canvas.getContext('2d');
    paper.imageSmoothingQuality = quality === 'good' ? 'medium' : quality === 'better' || quality === 'best' ? 'high' : 'low';
    paper.drawImage(this.#open()!, from.x, from.y, from.width, from.height, 0, 0, canvas.width, canvas.height);
    return NativeImage.of(canvas);
  }
}

const isPng = (data: Buffer) => data.subarray(0, 4).equals(Buffer.from([0x89, 0x50, 0x4e, 0x47]));
const isJpeg = (data: Buffer) => data[0] === 0xff && data[1] === 0xd8;

export const nativeImage = {
  createEmpty: () => new NativeImage(),
  createFromPath(path: string) {
    try {
      return new NativeImage(readFileSync(path));
    } catch {
      return new NativeImage(); // as in Electron, the caller checks `isEmpty`
    }
  },
  /** macOS and Windows make these themselves; the drawn desktop can't. */
  createThumbnailFromPath: (_path: string, _size: Size) => Promise.reject<NativeImage>(new Error('Failed to get a thumbnail')),
  createFromBuffer: (buffer: Buffer) => new NativeImage(buffer),
  // The base64 data starts after the first comma; without a comma the whole string is decoded.
  createFromDataURL: (url: string) => new NativeImage(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')),
};
