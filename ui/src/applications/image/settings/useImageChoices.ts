import { useState } from 'react';
import { isEqual } from '../../../kit';
import type { ImageCatalogue, ImageChoices } from './imageSettings';

/** The user's choices, validated again whenever the template or the options change. Custom values last until then. */
export function useImageChoices(
  catalogue: ImageCatalogue,
  start: ImageChoices,
  fit: (catalogue: ImageCatalogue, choices: ImageChoices) => ImageChoices,
) {
  const [choices, setChoices] = useState(start);
  const [fittedTo, setFittedTo] = useState<ImageCatalogue>();
  if (catalogue.options && !isEqual(fittedTo, catalogue)) {
    setFittedTo(catalogue);
    setChoices(fit(catalogue, choices));
  }
  return [choices, setChoices] as const;
}
