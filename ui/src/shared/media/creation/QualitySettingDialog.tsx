/*
 * Lets the user pick an image model and a resolution, showing the price of the current pair in the
 * footer. The state holds the ids asked for, while the render works out which model and resolution
 * really apply. Cards, price and the confirmed values all use those effective ids. Nothing reaches
 * the caller until the footer's confirm button is pressed.
 */
import { useState } from 'react';
import type { ImageModelOption } from '../../../api/creation';
import { Box, PickCard, ToneChip } from '../../../kit';
import { CreationSection } from './CreationWorkspace';
import { columnGrid, row } from './look';
import { allowedBy } from './mediaSizes';
import { ChoiceFooter, GenerationSettingDialog } from './settings';

interface QualitySettingDialogProps {
  /** Their `creditsPerImage` is the price of one unit. */
  models: ImageModelOption[];
  selectedModelId: string;
  selectedResolutionId: string;
  allowedResolutions?: string[];
  creditUnitLabel?: string;
  onClose(): void;
  onConfirm(modelId: string, resolutionId: string): void;
}

const card = { ...row, justifyContent: 'space-between', minHeight: 48, fontWeight: 600 };

export function QualitySettingDialog({
  models,
  allowedResolutions,
  creditUnitLabel = '张',
  onClose,
  ...caller
}: QualitySettingDialogProps) {
  // The caller's selection is read only when the dialog mounts; later changes of those props don't
  // move the choice.
  const [chosen, setChosen] = useState({ modelId: caller.selectedModelId, resolutionId: caller.selectedResolutionId });
  // An id that is not in the list falls back to the first model.
  const model = models.find(({ id }) => id === chosen.modelId) ?? models.at(0);
  const resolutions = allowedBy(allowedResolutions, model?.resolutions);
  // Switching models keeps the resolution if the new one offers it too, and otherwise takes its
  // first allowed one.
  const resolution = resolutions.find(({ id }) => id === chosen.resolutionId) ?? resolutions.at(0);
  // With an empty model list the id is an empty string, and confirming passes it on as such.
  const modelId = model?.id ?? '';
  const resolutionId = resolution?.id ?? '';
  // The resolution's own price goes before the model's: with 2 for the resolution and 1 for the
  // model, the footer shows 2.
  const summary = `当前约 ${resolution?.creditsPerImage ?? model?.creditsPerImage ?? 0} 算力/${creditUnitLabel}`;
  return (
    <GenerationSettingDialog
      title="选择质量"
      onClose={onClose}
      footer={<ChoiceFooter summary={summary} onCancel={onClose} onConfirm={() => caller.onConfirm(modelId, resolutionId)} />}
    >
      <CreationSection title="模型">
        <Box sx={columnGrid(3)}>
          {models.map(({ id, name }) => (
            <PickCard
              key={id}
              chosen={id === modelId}
              onPick={() => setChosen({ modelId: id, resolutionId })}
              sx={{ ...card, cursor: models.length > 1 ? 'pointer' : 'default' }}
            >
              {name}
              {id === modelId && <ToneChip label="当前" tone="attention" />}
            </PickCard>
          ))}
        </Box>
      </CreationSection>
      <CreationSection title="清晰度">
        <Box sx={columnGrid(3)}>
          {resolutions.map(({ id, label }) => (
            <PickCard key={id} chosen={id === resolutionId} onPick={() => setChosen({ modelId, resolutionId: id })} sx={card}>
              {label || id}
            </PickCard>
          ))}
        </Box>
      </CreationSection>
    </GenerationSettingDialog>
  );
}
