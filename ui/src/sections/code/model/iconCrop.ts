export const iconSide = 512;

interface Size {
  width: number;
  height: number;
}

/** `x` and `y` range from 0 to 1 over the space in which the square can move. */
export interface Crop {
  zoom: number;
  x: number;
  y: number;
}
export const centredCrop: Crop = { zoom: 1, x: 0.5, y: 0.5 };

/** The part of the picture that becomes the icon, in its own pixels. */
export function cropSquare({ width, height }: Size, { zoom, x, y }: Crop) {
  const side = Math.min(width, height) / zoom;
  return { side, left: (width - side) * x, top: (height - side) * y };
}

/** The picture follows a pointer that moved by `dx`, `dy` over a preview `shownWidth` wide. */
export function dragCrop(image: Size, crop: Crop, dx: number, dy: number, shownWidth: number): Crop {
  const { side } = cropSquare(image, crop);
  const move = (position: number, distance: number, room: number) =>
    Math.min(1, Math.max(0, position - (distance * side) / shownWidth / (room || 1)));
  return { ...crop, x: move(crop.x, dx, image.width - side), y: move(crop.y, dy, image.height - side) };
}
