/*
 * Small helpers that read a video's configuration: its cover, its duration as text, its captioned
 * pictures, and a new generation request built from it. They are plain functions without state,
 * and gaps in the source are filled with defaults or left undefined.
 */
import type { VideoConfiguration, VideoGenerationRequest, VideoGenerationTask } from '../../../../common/api/creation';

export const defaultOutput = { aspectRatio: '16:9', resolution: '720P', durationSeconds: 5 };

/**
 * Empty strings are passed over like missing values, so the result is a usable address or
 * undefined.
 */
export const coverOf = (task: VideoGenerationTask): string | undefined => task.resultCoverImageUrl || task.coverImageUrl || undefined;

/**
 * A duration of 0 gives an empty text, just like an unknown one.
 */
export const secondsText = (seconds: number | undefined): string => (seconds ? `${seconds} 秒` : '');

/** The request that makes a video with the configuration of a conversation or an earlier version. */
export const requestFrom = (source: VideoConfiguration, prompt: string): VideoGenerationRequest => ({
  templateId: source.templateId,
  modelId: source.modelId,
  prompt,
  referenceImages: source.referenceImages ?? [],
  referenceVideoUrl: source.referenceVideoUrl || undefined,
  firstFrameUrl: source.firstFrameUrl || undefined,
  lastFrameUrl: source.lastFrameUrl || undefined,
  aspectRatio: source.aspectRatio || defaultOutput.aspectRatio,
  resolution: source.resolution || defaultOutput.resolution,
  durationSeconds: source.durationSeconds || defaultOutput.durationSeconds,
});

/** The reference images and frames of a configuration, each with its caption. */
export function referencePictures({ referenceImages = [], firstFrameUrl = '', lastFrameUrl = '' }: VideoConfiguration) {
  const references = referenceImages.map((url, index) => ({ url, name: `参考图 ${index + 1}` }));
  // Empty addresses are removed after the captions are given, so a caption keeps its position: if
  // the second of three images is empty, 1 and 3 remain.
  return [...references, { url: firstFrameUrl, name: '首帧' }, { url: lastFrameUrl, name: '尾帧' }].filter(({ url }) => url);
}
