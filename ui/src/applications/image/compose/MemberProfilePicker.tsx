/*
 * Lets the user tick member-profile records and hands the ticked ids back on confirm. The ticks
 * live in the dialog's own state, so cancelling leaves the caller's selection as it was. Each row
 * works out its name, second line and avatar from the field definitions, which tell by role which
 * profile value goes where.
 */
import { useState } from 'react';
import { type MemberProfileField, type MemberProfileRecord, profileValueText } from '../../../api/library';
import { Avatar, Box, Button, brandColor, CheckIcon, cleanTokens, oneLine, PickCard, uiColors } from '../../../kit';
import { ChoiceFooter, column, GenerationSettingDialog, note, row, toggled } from '../../../shared/media/creation';

interface MemberProfilePickerProps {
  title: string;
  records: MemberProfileRecord[];
  fields: MemberProfileField[];
  selectedIds: string[];
  canAdd?: boolean;
  addButtonText: string;
  onAdd(): void;
  onClose(): void;
  onConfirm(ids: string[]): void;
}

/**
 * The rest object adding gathers canAdd, addButtonText and onAdd, which serve nothing but the
 * extra footer button.
 */
export function MemberProfilePicker({ title, records, fields, selectedIds, onClose, onConfirm, ...adding }: MemberProfilePickerProps) {
  // Read once, on mount: a later change of selectedIds does not reach an open picker. The caller
  // has to mount it afresh for each opening to start from the current selection.
  const [chosen, setChosen] = useState(selectedIds);
  return (
    <GenerationSettingDialog
      title={title}
      onClose={onClose}
      footer={
        <ChoiceFooter summary={`已选 ${chosen.length} 项`} onCancel={onClose} onConfirm={() => onConfirm(chosen)}>
          {adding.canAdd && (
            <Button variant="outlined" onClick={adding.onAdd}>
              {adding.addButtonText}
            </Button>
          )}
        </ChoiceFooter>
      }
    >
      <Box sx={{ color: uiColors.muted }}>选择要在本次生成中作为辅助信息使用的内容</Box>
      <Box sx={{ ...column, gap: 1 }}>
        {records.map(record => (
          <ProfileRow
            key={record.id}
            record={record}
            fields={fields}
            chosen={chosen.includes(record.id)}
            onToggle={() => setChosen(toggled(chosen, record.id))}
          />
        ))}
        {records.length === 0 && <Box sx={{ py: 4, textAlign: 'center', color: uiColors.subtle }}>暂无可选拓展资料</Box>}
      </Box>
    </GenerationSettingDialog>
  );
}

interface ProfileRowProps {
  record: MemberProfileRecord;
  fields: MemberProfileField[];
  chosen: boolean;
  onToggle(): void;
}

/**
 * Positioned against the relative box around the avatar; the negative offsets let the mark
 * overhang its lower right corner.
 */
const checkMark = { position: 'absolute', right: -3, bottom: -3, fontSize: 16, borderRadius: '50%', color: uiColors.surface };

const avatarLook = {
  width: 36,
  height: 36,
  fontSize: 15,
  fontWeight: 600,
  color: brandColor.main,
  backgroundColor: cleanTokens.color.brandSoft,
};

/**
 * Draws one record as a checkbox card. Without an avatar picture the first character of the name
 * is shown, taken by code point through the spread, so a character made of two UTF-16 units is not
 * cut in half.
 */
function ProfileRow({ record, fields, chosen, onToggle }: ProfileRowProps) {
  // The first field with the role wins; the result is undefined when none has it, which textOf
  // turns into ''.
  const fieldOf = (role: MemberProfileField['listRole']) => fields.find(({ listRole }) => listRole === role);
  const textOf = (field?: MemberProfileField) => (field ? profileValueText(record.profileValues?.[field.key]) : '');
  // The first field stands in only when no field is marked primary. If a primary field exists but
  // is blank for this record, the name goes straight to record.title, not to another field.
  const name = textOf(fieldOf('primary') ?? fields.at(0)) || record.title;
  return (
    <PickCard role="checkbox" chosen={chosen} onPick={onToggle} sx={{ ...row, gap: 1.5, py: 1 }}>
      <Box sx={{ position: 'relative' }}>
        <Avatar src={textOf(fieldOf('avatar')) || undefined} alt={name || '拓展资料头像'} sx={avatarLook}>
          {[...(name || '资')][0]}
        </Avatar>
        {chosen && <CheckIcon sx={{ ...checkMark, backgroundColor: brandColor.main }} />}
      </Box>
      <Box sx={{ minWidth: 0 }}>
        <Box sx={{ ...oneLine, fontWeight: 600 }}>{name || '未命名资料'}</Box>
        <Box sx={{ ...note, ...oneLine }}>{textOf(fieldOf('secondary'))}</Box>
      </Box>
    </PickCard>
  );
}
