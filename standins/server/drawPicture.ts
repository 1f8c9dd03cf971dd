import { type Canvas, createCanvas } from '@napi-rs/canvas';

interface Picture {
  width: number;
  height: number;
  caption: string;
  /** Varies the pictures that have the same caption. */
  variant?: number;
  /** 0 to 1: how far the sun has risen, for the frames of a video. */
  moment?: number;
  transparent?: boolean;
}

/** Draws tea hills under a sun, with a caption, as a placeholder for a photograph or a generated image. */
export function drawPicture({ width, height, caption, variant = 0, moment = 0.6, transparent }: Picture): Canvas {
  const canvas = createCanvas(width, height);
  const paper = canvas.getContext('2d');
  const hue = 70 + (([...caption].reduce((sum, letter) => sum + letter.codePointAt(0)!, 0) + variant * 37) % 130);
  const short = Math.min(width, height);
  if (!transparent) {
    paper.fillStyle = `hsl(${hue - 40} 55% 91%)`;
    paper.fillRect(0, 0, width, height);
  }
  paper.fillStyle = 'hsl(24 90% 62%)';
  paper.beginPath();
  paper.arc(width * (0.3 + ((variant * 0.17) % 0.5)), height * (0.6 - moment * 0.45), short / 9, 0, Math.PI * 2);
  paper.fill();
  for (const [row, lightness] of [62, 46, 30].entries()) {
    const top = height * (0.52 + row * 0.11);
    const sway = height * ((row + variant) % 2 ? 0.2 : -0.2);
    paper.fillStyle = `hsl(${hue} 34% ${lightness}%)`;
    paper.beginPath();
    paper.moveTo(0, top);
    paper.bezierCurveTo(width * 0.35, top + sway, width * 0.65, top - sway, width, top);
    paper.lineTo(width, height);
    paper.lineTo(0, height);
    paper.fill();
  }
  paper.fillStyle = 'white';
  paper.font = `${Math.max(1, Math.round(short / 16))}px "Noto Sans CJK SC", sans-serif`;
  paper.textAlign = 'center';
  // Above the bottom edge, where screens lay their own labels and buttons over a picture.
  paper.fillText(caption.slice(0, 14), width / 2, height * 0.72);
  return canvas;
}
