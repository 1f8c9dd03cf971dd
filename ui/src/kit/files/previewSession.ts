/** An image to preview: from an address, or loaded when it is first shown. */
export interface PreviewImage {
  id?: string;
  src?: string;
  load?(): Promise<string | Blob>;
  /** The original to save, when it is not what is shown. */
  download?(): Promise<unknown>;
  name?: string;
  alt?: string;
}

export interface ResolvedPreviewSource {
  src: string;
  blob?: Blob;
  ownedObjectUrl?: string;
}

/** The cache key of a loaded image. */
export const previewImageKey = (image: PreviewImage, index: number): string =>
  image.id?.trim() || `${index}:${image.src ?? image.name ?? 'image'}`;

const unavailable = () => new Error('图片资源不可用');

/** The images loaded while one preview is open; ending the session revokes their object URLs. */
export class PreviewResourceSession {
  readonly cache = new Map<string, Promise<ResolvedPreviewSource>>();
  readonly ownedObjectUrls = new Set<string>();
  disposed = false;

  constructor(
    readonly createObjectURL: (data: Blob) => string = data => URL.createObjectURL(data),
    readonly revokeObjectURL: (address: string) => void = address => URL.revokeObjectURL(address),
  ) {}

  async resolve(image: PreviewImage, key: string): Promise<ResolvedPreviewSource> {
    this.refuseWhenDisposed();
    if (image.src?.trim()) return { src: image.src };
    const known = this.cache.get(key);
    if (known) return known;
    if (!image.load) throw unavailable();
    const loading = this.load(image.load);
    this.cache.set(key, loading);
    // A failed image is loaded again on the next attempt.
    loading.catch(() => this.cache.get(key) === loading && this.cache.delete(key));
    return loading;
  }

  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    for (const address of this.ownedObjectUrls) this.revokeObjectURL(address);
    this.ownedObjectUrls.clear();
    this.cache.clear();
  }

  private async load(load: () => Promise<string | Blob>): Promise<ResolvedPreviewSource> {
    const loaded = await load();
    if (typeof loaded === 'string') {
      if (!loaded.trim()) throw unavailable();
      return { src: loaded.trim() };
    }
    const address = this.createObjectURL(loaded);
    if (this.disposed) this.revokeObjectURL(address);
    this.refuseWhenDisposed();
    this.ownedObjectUrls.add(address);
    return { src: address, blob: loaded, ownedObjectUrl: address };
  }

  private refuseWhenDisposed(): void {
    if (this.disposed) throw new Error('Preview resource session is disposed');
  }
}
