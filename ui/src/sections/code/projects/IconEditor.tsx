/*
 * Lets the user choose, move and zoom a picture, and turns the visible square into a PNG file for
 * the caller to save. A picture travels from its address or chosen file into a loaded image
 * element, and the crop is kept apart from it as plain state. Preview and final file go through
 * the same drawing function, so what is saved matches what was shown. The upload helper at the end
 * checks a file's type and exact size before sending it.
 */
import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { uploadImageByCredential } from '../../../api';
import { Box, Button, chooseFiles, DialogButtons, OverlayFrame, panelRadius, Slider, uiColors } from '../../../kit';
import { caption, column, hairline } from '../looks';
import { type Crop, centredCrop, cropSquare, dragCrop, iconSide } from '../model/iconCrop';
import { toastFailure } from '../store/failures';

/**
 * Used twice: as the filter of the file chooser and as the check on the file that comes back.
 */
const pictureTypes = ['image/png', 'image/jpeg', 'image/webp'];
const frameLook = { width: 280, height: 280, border: hairline, borderRadius: panelRadius, backgroundColor: uiColors.canvas };

interface IconEditorProps {
  currentUrl: string;
  /**
   * Must reject when saving fails. The editor closes as soon as the promise resolves, and a
   * rejection keeps it open for another try.
   */
  onSave(file: File): Promise<void>;
  onRemove(): void;
  onClose(): void;
}

/** Crops any picture to a square icon. */
export function IconEditor({ currentUrl, onSave, onRemove, onClose }: IconEditorProps) {
  // Either the address of the present icon or the data URL of a chosen file. It differs from
  // `currentUrl` once another picture is chosen, which marks the editor as unsaved.
  const [source, setSource] = useState(currentUrl);
  const [image, setImage] = useState<HTMLImageElement>();
  // Starts as the shared `centredCrop` object, and the unsaved check compares by identity. Reset
  // it with that same object; a copy with equal values would count as a change.
  const [crop, setCrop] = useState(centredCrop);
  const [error, setError] = useState('');
  const [saving, setSaving] = useState(false);

  // Loads each new source afresh. Image and crop are cleared first, so the old picture can't be
  // saved under the new source and its crop doesn't carry over. An empty source stops there and
  // leaves the placeholder showing.
  useEffect(() => {
    setImage(undefined);
    setCrop(centredCrop);
    if (!source) return;
    // An image from another origin drawn without CORS taints the canvas, and `toBlob` would then
    // throw. The attribute has to be set before `src`, which starts the loading.
    const loading = Object.assign(new Image(), { crossOrigin: 'anonymous' });
    loading.onload = () => setImage(loading);
    loading.onerror = () => setError('图片无法加载，请重新选择');
    loading.src = source;
    // Detaches the handlers when the source changes or the editor closes, so a slow earlier
    // picture can't replace a later one.
    return () => void Object.assign(loading, { onload: null, onerror: null });
  }, [source]);

  async function choose() {
    const [file] = await chooseFiles({ accept: pictureTypes.join(',') });
    if (!file) return;
    // The chooser's `accept` is only a hint that users can override, so the type is checked again.
    // The picture shown so far stays in place.
    if (!pictureTypes.includes(file.type)) return setError('请选择 PNG、JPG 或 WebP 图片');
    const reader = new FileReader();
    reader.onload = () => setSource(String(reader.result));
    reader.onerror = () => setError('图片无法加载，请重新选择');
    setError('');
    reader.readAsDataURL(file);
  }
  // Renders and saves under one `try`, so a failed export and a failed save give the same message.
  // `saving` is reset only on failure, since success closes the editor.
  async function save() {
    if (!image) return;
    setSaving(true);
    try {
      await onSave(await renderIcon(image, crop));
      onClose();
    } catch {
      setError('保存失败，请重新选择图片或重试');
      setSaving(false);
    }
  }
  function remove() {
    onRemove();
    onClose();
  }

  const footer = (
    <>
      {currentUrl && (
        <Button color="error" disabled={saving} onClick={remove}>
          移除图标
        </Button>
      )}
      <Box sx={{ flex: 1 }} />
      <DialogButtons busy={saving} disabled={!image} onConfirm={save}>
        {saving ? '保存中…' : '使用此图标'}
      </DialogButtons>
    </>
  );
  return (
    <OverlayFrame
      title="编辑应用图标"
      width={480}
      busy={saving}
      unsaved={source !== currentUrl || crop !== centredCrop}
      footer={footer}
      onClose={onClose}
    >
      <Box sx={{ ...column, justifyItems: 'center' }}>
        <Box sx={caption}>拖动图片调整位置，缩放后裁剪为 512 × 512。支持 PNG、JPG、WebP。</Box>
        {image ? (
          <CropPreview image={image} crop={crop} onChange={next => saving || setCrop(next)} />
        ) : (
          <Box sx={{ ...frameLook, ...caption, display: 'grid', placeItems: 'center' }}>选择图片开始裁剪</Box>
        )}
        <Slider
          aria-label="缩放图片"
          min={1}
          max={3}
          step={0.01}
          value={crop.zoom}
          disabled={!image || saving}
          onChange={(_, zoom) => setCrop({ ...crop, zoom })}
          sx={{ width: 280 }}
        />
        <Button variant="outlined" disabled={saving} onClick={choose}>
          选择图片
        </Button>
        {error && (
          <Box role="alert" sx={{ color: 'error.main' }}>
            {error}
          </Box>
        )}
      </Box>
    </OverlayFrame>
  );
}

function CropPreview({ image, crop, onChange }: { image: HTMLImageElement; crop: Crop; onChange(crop: Crop): void }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  // Holds the last pointer position and the crop reached there. It is a ref so that pointer events
  // arriving between two renders build on each other and not on an outdated `crop` prop.
  const drag = useRef<{ x: number; y: number; from: Crop }>(undefined);
  useEffect(() => {
    if (canvas.current) draw(canvas.current, image, crop);
  }, [image, crop]);

  function press({ currentTarget, pointerId, clientX, clientY }: PointerEvent) {
    // Keeps the move and release events coming to the canvas when the pointer leaves it during a
    // drag.
    currentTarget.setPointerCapture(pointerId);
    drag.current = { x: clientX, y: clientY, from: crop };
  }
  // Works in steps from the previous event. A press at x 100 followed by moves to 110 and 115
  // passes on 10 and then 5, each applied to the crop from the step before. The displayed width
  // goes along because the pointer moves in screen pixels, not picture pixels. Moves without a
  // press are ignored.
  function move({ currentTarget, clientX, clientY }: PointerEvent) {
    if (!drag.current) return;
    const { x, y, from } = drag.current;
    drag.current = { x: clientX, y: clientY, from: dragCrop(image, from, clientX - x, clientY - y, currentTarget.clientWidth) };
    onChange(drag.current.from);
  }
  function release() {
    drag.current = undefined;
  }
  return (
    <canvas
      ref={canvas}
      role="img"
      aria-label="512 × 512 图标裁剪预览"
      style={{ ...frameLook, cursor: 'grab', touchAction: 'none' }}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={release}
    />
  );
}

function draw(canvas: HTMLCanvasElement, image: HTMLImageElement, crop: Crop) {
  const { left, top, side } = cropSquare(image, crop);
  // Setting the size also clears the canvas.
  Object.assign(canvas, { width: iconSide, height: iconSide });
  // Scales the chosen square of the source picture to fill the whole icon, whatever its original
  // size.
  canvas.getContext('2d')?.drawImage(image, left, top, side, side, 0, 0, iconSide, iconSide);
}

/**
 * Draws on a canvas of its own, off the page, and always exports PNG. `toBlob` reports failure by
 * passing null, which becomes an exception here so that `save` can show its error.
 */
async function renderIcon(image: HTMLImageElement, crop: Crop): Promise<File> {
  const canvas = document.createElement('canvas');
  draw(canvas, image, crop);
  const picture = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, 'image/png'));
  if (!picture) throw new Error('裁剪失败');
  return new File([picture], 'app-icon.png', { type: 'image/png' });
}

/** Returns the icon's address. A failure is reported and rethrown. */
export async function uploadProjectIcon(file: File): Promise<string> {
  try {
    if (!file.type.startsWith('image/')) throw new Error('请选择图片文件');
    // Decoding the file gives its real dimensions and also catches files that carry an image type
    // but can't be read. The decoder's own error is replaced by a readable one.
    const { width, height } = await createImageBitmap(file).catch(() => {
      throw new Error('图片无法读取，请重新选择');
    });
    if (width !== iconSide || height !== iconSide) throw new Error(`图片尺寸为 ${width}×${height}，请上传 512×512 图片`);
    return await uploadImageByCredential(file, 'code-project-icons');
  } catch (error) {
    // Covers the checks above as well as the upload. The error is thrown again so that the caller
    // can't mistake a failure for an address.
    toastFailure(error, '应用头像上传失败');
    throw error;
  }
}
