/*
 * Offers two optional sources of extra material for an image generation: chosen member profiles
 * and a switch for smart matching. The values belong to the caller, and each change sends back a
 * full copy with one property replaced. The profile card loads its configuration and records
 * itself and moves between a picker and a form for a new record, and both end in a new list of
 * ids.
 */
import { useState } from 'react';
import { type MemberProfileRecord, memberProfileApi } from '../../../api/library';
import { Box, brandColor, Switch, useRecord } from '../../../kit';
import { asButton, CreationSection, note, panel, row } from '../../../shared/media/creation';
import { MemberProfileForm } from './MemberProfileForm';
import { MemberProfilePicker } from './MemberProfilePicker';

interface Support {
  smartMatching: boolean;
  /** The chosen member-profile records. */
  recordIds: string[];
}

const card = { ...panel, ...row, flex: '1 1 260px', px: 1.5, py: 1 };

export function SupportingMaterial({ value, onChange }: { value: Support; onChange(value: Support): void }) {
  return (
    <CreationSection title="添加更多辅助资料（可选）">
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
        <MemberProfileCard chosenIds={value.recordIds} onChange={recordIds => onChange({ ...value, recordIds })} />
        <Box sx={card}>
          <Box sx={{ flex: 1 }}>
            开启智能资料匹配
            <Box sx={note}>生成时自动从企业/品牌公开资料库匹配辅助资料</Box>
          </Box>
          <Switch
            checked={value.smartMatching}
            onChange={(_event, smartMatching) => onChange({ ...value, smartMatching })}
            slotProps={{ input: { role: 'switch', 'aria-label': '开启智能资料匹配' } }}
          />
        </Box>
      </Box>
    </CreationSection>
  );
}

/** Undefined when the team has no member profiles or they failed to load. */
function MemberProfileCard({ chosenIds, onChange }: { chosenIds: string[]; onChange(ids: string[]): void }) {
  // The loaded value is also the local store: chooseCreated writes a new record into it.
  const profiles = useRecord('image-member-profiles', 'team', () => memberProfileApi.listMemberProfileRecords());
  // One state for both dialogs, so the picker and the form cannot be open together.
  const [open, setOpen] = useState<'picker' | 'form'>();
  const { config, records = [], canManageAll } = profiles.value ?? {};
  // Covers loading, a missing configuration and a disabled one in a single test, as config is
  // undefined until a value arrives.
  if (config?.enabled !== true) return null;
  // Uses || so that an empty label from the configuration also gets the default text.
  const title = config.generationCardTitle || '拓展资料';
  const addLabel = config.addButtonLabel || '添加拓展信息';
  const fields = config.fields ?? [];
  const close = () => setOpen(undefined);

  // Replaces the whole selection; the picker passes its full list, not just the changes.
  function choose(ids: string[]) {
    onChange(ids);
    close();
  }

  // Puts the new record into the loaded list, so the picker can show it without another request,
  // and selects it at once. With 'a' chosen and 'c' created, the caller receives ['a', 'c'].
  function chooseCreated(record: MemberProfileRecord) {
    profiles.set({ ...profiles.value, records: [...records, record] });
    choose([...chosenIds, record.id]);
  }

  return (
    <>
      <Box {...asButton(() => setOpen('picker'))} sx={{ ...card, cursor: 'pointer', '&:hover': { borderColor: brandColor.main } }}>
        <Box sx={{ flex: 1 }}>
          {title}
          <Box sx={note}>
            {chosenIds.length > 0 ? `已选择 ${chosenIds.length} 项` : config.generationCardDescription || '点击选择要使用的信息'}
          </Box>
        </Box>
        <Box sx={{ flexShrink: 0, color: brandColor.main }}>选择</Box>
      </Box>
      {open === 'picker' && (
        <MemberProfilePicker
          title={title}
          records={records}
          fields={fields}
          selectedIds={chosenIds}
          canAdd={canManageAll}
          addButtonText={addLabel}
          onAdd={() => setOpen('form')}
          onClose={close}
          onConfirm={choose}
        />
      )}
      <MemberProfileForm open={open === 'form'} title={addLabel} fields={fields} onClose={close} onCreated={chooseCreated} />
    </>
  );
}
