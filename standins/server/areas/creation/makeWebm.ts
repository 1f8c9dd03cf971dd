/*
 * Builds a WebM file in memory from canvas frames. Each canvas is encoded as WebP, its VP8 data is
 * lifted out unchanged, and each frame becomes a cluster of its own. Everything is a nested
 * element made of an id, a size and contents. The clusters are built before the index, which
 * precedes them in the file but needs their lengths.
 */
import type { Canvas } from '@napi-rs/canvas';

const ids = {
  header: '1a45dfa3',
  docType: '4282',
  segment: '18538067',
  info: '1549a966',
  timestampScale: '2ad7b1',
  duration: '4489',
  tracks: '1654ae6b',
  track: 'ae',
  trackNumber: 'd7',
  trackUid: '73c5',
  trackType: '83',
  codec: '86',
  video: 'e0',
  width: 'b0',
  height: 'ba',
  cues: '1c53bb6b',
  cuePoint: 'bb',
  cueTime: 'b3',
  cuePositions: 'b7',
  cueTrack: 'f7',
  cueCluster: 'f1',
  cluster: '1f43b675',
  timestamp: 'e7',
  block: 'a3',
};

/** A silent WebM video. A lossy WebP picture is a VP8 key frame, so the canvas is the only encoder needed. */
export function makeWebm(frames: Canvas[], frameMs: number): Buffer {
  // The first frame sets the size for the whole track, so the list must not be empty and the
  // frames should share one size.
  const [{ width, height }] = frames;
  const duration = Buffer.alloc(8);
  // Counted in milliseconds, because the timestamp scale is 1,000,000 nanoseconds: 20 frames of
  // 250 ms give 5000.
  duration.writeDoubleBE(frames.length * frameMs);
  const size = element('video', whole('width', width), whole('height', height));
  const codec = element('codec', Buffer.from('V_VP8'));
  const description = Buffer.concat([
    element('info', whole('timestampScale', 1_000_000), element('duration', duration)),
    element('tracks', element('track', whole('trackNumber', 1), whole('trackUid', 1), whole('trackType', 1), codec, size)),
  ]);
  // Track 1, no offset from the cluster's time, key frame.
  const blockHead = Buffer.from([0x81, 0, 0, 0x80]);
  const clusters = frames.map((frame, index) =>
    element('cluster', whole('timestamp', index * frameMs), element('block', blockHead, keyFrame(frame))),
  );

  // Numbers have a fixed width, so the index's length doesn't depend on the cluster offsets.
  const indexFrom = (start: number) => {
    let position = start;
    const points = clusters.map((cluster, index) => {
      const place = element('cuePositions', whole('cueTrack', 1), whole('cueCluster', position));
      position += cluster.length;
      return element('cuePoint', whole('cueTime', index * frameMs), place);
    });
    return element('cues', ...points);
  };
  // Cluster positions count from the start of the segment's contents, where the description and
  // the index come first. The first pass, from 0, only measures the index; the second writes the
  // real positions.
  const index = indexFrom(description.length + indexFrom(0).length);
  return Buffer.concat([element('header', element('docType', Buffer.from('webm'))), element('segment', description, index, ...clusters)]);
}

function element(name: keyof typeof ids, ...contents: Buffer[]): Buffer {
  const content = Buffer.concat(contents);
  // The leading 1 bit marks a size field of four bytes, so contents of 4 bytes are written as 10
  // 00 00 04. Contents must stay below 0x0fffffff bytes, or the marker is corrupted.
  const fourByteSize = 0x10000000;
  return Buffer.concat([Buffer.from(ids[name], 'hex'), fourBytes(fourByteSize + content.length), content]);
}

const whole = (name: keyof typeof ids, value: number) => element(name, fourBytes(value));

function fourBytes(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}

function keyFrame(canvas: Canvas): Buffer {
  const webp = canvas.toBuffer('image/webp', 70);
  // Chunks start after the 12-byte RIFF header. Each has a four-letter tag, a little-endian size
  // and a payload padded to an even length, so a payload of 5 bytes advances by 14.
  for (let at = 12; at < webp.length; ) {
    const size = webp.readUInt32LE(at + 4);
    if (webp.toString('latin1', at, at + 4) === 'VP8 ') return webp.subarray(at + 8, at + 8 + size);
    at += 8 + size + (size % 2);
  }
  throw new Error('The picture has no VP8 frame');
}
