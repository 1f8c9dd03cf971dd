/*
 * Edits the prompt, the template's keywords and the output settings, all of which are stored
 * through `creation.change`. Keyword choices are kept by group label, apart from the prompt text.
 * The chips inside the prompt box show the effective output and open one dialog each; what is
 * confirmed there is written back to the creation values. The local state covers only the open
 * keyword tab and the open dialog.
 */
import { useState } from 'react';
import type { PromptKeywordGroup, VideoModelOption } from '../../../api/creation';
import { Box, brandColor, Chip, fontSizes, Tab, Tabs, uiColors } from '../../../kit';
import {
  CreationSection,
  note,
  PromptBox,
  QualitySettingDialog,
  row,
  SettingChip,
  SizeSettingDialog,
} from '../../../shared/media/creation';
import type { VideoCreation } from './useVideoCreation';
import { VideoDurationDialog } from './VideoDurationDialog';
import {
  type CreationValues,
  isSameStyle,
  keywordOptionName,
  maxPromptLength,
  toggleKeyword,
  type VideoKeywordSelection,
} from './videoCreation';

export function VideoPromptSection({ creation }: { creation: VideoCreation }) {
  const { values, template, change } = creation;
  // Only a same-style template replaces the label and placeholder; with any other the defaults
  // stay.
  const slotTemplate = isSameStyle(template) ? template : undefined;
  const label = slotTemplate?.promptLabel || '创作要求';
  // This is the string's length in UTF-16 units, so many emoji count as 2. The counter turns red
  // above the limit, not at it.
  const { length } = values.prompt;
  const counter = (
    <Box sx={{ ...note, ...(length > maxPromptLength && { color: 'error.main' }) }}>
      {length} / {maxPromptLength}
    </Box>
  );
  return (
    <CreationSection title={label} aside={counter}>
      <KeywordGroups
        key={values.templateId}
        groups={template?.promptKeywordGroups ?? []}
        selection={values.keywords}
        onChange={keywords => change({ keywords })}
      />
      <PromptBox
        label={label}
        placeholder={slotTemplate?.promptPlaceholder || '描述视频主体、动作、镜头运动和氛围，例如：一杯咖啡在阳光下缓慢旋转，电影感镜头…'}
        value={values.prompt}
        maxLength={maxPromptLength}
        onChange={prompt => change({ prompt })}
      >
        <OutputChips creation={creation} />
      </PromptBox>
    </CreationSection>
  );
}

interface KeywordGroupsProps {
  groups: PromptKeywordGroup[];
  selection: VideoKeywordSelection;
  onChange(selection: VideoKeywordSelection): void;
}

const badge = { minWidth: 16, borderRadius: '8px', fontSize: fontSizes.caption, lineHeight: '16px', color: uiColors.surface };

function KeywordGroups({ groups, selection, onChange }: KeywordGroupsProps) {
  // The caller keys this component by template id, so loading another template starts again at the
  // first tab.
  const [index, setIndex] = useState(0);
  // If the groups shrink below the chosen index, the first one is shown: index 2 with one group
  // left gives group 0. `Tabs` takes its value from `shown`, so the marked tab matches the options
  // below. Without groups nothing is rendered.
  const shown = groups.at(index) ?? groups.at(0);
  if (!shown) return null;
  return (
    <>
      <Tabs aria-label="创作关键词分类" variant="scrollable" value={groups.indexOf(shown)} onChange={(_event, chosen) => setIndex(chosen)}>
        {groups.map(({ label }) => {
          const count = selection[label]?.length ?? 0;
          const content = (
            <Box sx={{ ...row, gap: 0.5 }}>
              {label}
              {count > 0 && <Box sx={{ ...badge, backgroundColor: brandColor.main }}>{count}</Box>}
            </Box>
          );
          return <Tab key={label} aria-label={count > 0 ? `${label}，已选 ${count} 个` : label} label={content} />;
        })}
      </Tabs>
      <Box sx={{ ...row, py: 0.25, overflowX: 'auto' }}>
        {shown.options.map(keywordOptionName).map(name => {
          const chosen = selection[shown.label]?.includes(name) ?? false;
          return (
            <Chip
              key={name}
              label={name}
              aria-pressed={chosen}
              color={chosen ? 'primary' : 'default'}
              variant={chosen ? 'filled' : 'outlined'}
              onClick={() => onChange(toggleKeyword(selection, shown, name))}
            />
          );
        })}
      </Box>
    </>
  );
}

/**
 * The quality dialog reads its price from `creditsPerImage`, so the price per second is passed
 * under that name and the dialog gets 秒 as its unit. A resolution without its own price takes the
 * model's `minCredits`, then 0: undefined with a minimum of 20 gives 20, while an explicit 0 stays
 * 0.
 */
const pricedPerSecond = ({ id, name, resolutions = [], minCredits }: VideoModelOption) => ({
  id,
  name,
  resolutions: resolutions.map(({ creditsPerSecond, ...resolution }) => ({
    ...resolution,
    creditsPerImage: creditsPerSecond ?? minCredits ?? 0,
  })),
});

function OutputChips({ creation: { template, output, change } }: { creation: VideoCreation }) {
  // One value for the three dialogs, so at most one is open. The duration and quality dialogs are
  // mounted only while open; the duration slider therefore starts from the current length each
  // time.
  const [open, setOpen] = useState<'size' | 'duration' | 'quality'>();
  const { model, aspectRatio, resolution, durationSeconds } = output;
  const close = () => setOpen(undefined);

  function confirm(fields: Partial<CreationValues>) {
    // Stores all the displayed settings, not just the changed one. Choosing 9:16 while 720p and 5
    // seconds are shown writes the three together, so the values the user saw are kept. `fields`
    // must come last to win over the old value. The model id is written only when the quality
    // dialog confirms.
    change({ aspectRatio, resolution, durationSeconds, ...fields });
    close();
  }

  return (
    <>
      <SettingChip label="尺寸" value={aspectRatio} onClick={() => setOpen('size')} />
      <SettingChip label="时长" value={`${durationSeconds} 秒`} onClick={() => setOpen('duration')} />
      <SettingChip label="质量" value={`${model?.name || '默认'} ${resolution}`} onClick={() => setOpen('quality')} />
      <SizeSettingDialog
        open={open === 'size'}
        options={output.ratios.map(ratio => ({ id: ratio, ratio }))}
        selectedId={aspectRatio}
        onClose={close}
        onConfirm={chosen => confirm({ aspectRatio: chosen })}
      />
      {open === 'duration' && (
        <VideoDurationDialog
          durations={output.durations}
          selectedDuration={durationSeconds}
          onClose={close}
          onConfirm={chosen => confirm({ durationSeconds: chosen })}
        />
      )}
      {open === 'quality' && (
        <QualitySettingDialog
          models={output.models.map(pricedPerSecond)}
          selectedModelId={model?.id ?? ''}
          selectedResolutionId={resolution}
          allowedResolutions={template?.supportedResolutions}
          creditUnitLabel="秒"
          onClose={close}
          onConfirm={(modelId, chosen) => confirm({ modelId, resolution: chosen })}
        />
      )}
    </>
  );
}
