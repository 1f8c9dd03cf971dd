/*
 * Lists the built-in approval templates by group and copies a chosen one into the team. The loaded
 * templates are split over the fixed groups, and each card's button runs the one shared save. That
 * save's state drives the whole dialog: it marks the card being added, disables the other buttons
 * and makes the overlay busy. Success closes the dialog.
 */
import type { ReactNode } from 'react';
import type { ApprovalBuiltinTemplate } from '../../../../../common/api/approval';
import { enterpriseApi } from '../../../api';
import {
  AddIcon,
  ApprovalOverlaySection,
  Box,
  Button,
  brandColor,
  cleanTokens,
  designTokens,
  RecordBody,
  Spinner,
  ToneChip,
  useRecord,
  useSave,
} from '../../../kit';
import { ApprovalOverlay } from '../ApprovalOverlay';
import { TemplatesIcon } from '../icons';
import { column, iconTile, outlined, spreadRow } from '../look';
import { Caption } from '../texts';
import { approvalTemplateGroups } from './templateGroups';

/**
 * One column on the narrowest windows, two from `sm` and three from `md`.
 */
const cardGrid = { display: 'grid', gap: 1.5, gridTemplateColumns: { xs: '1fr', sm: 'repeat(2, 1fr)', md: 'repeat(3, 1fr)' } };

/** Adds one of the built-in templates to the team and closes. */
export function ApprovalBuiltinLibraryDialog({ onClose }: { onClose(): void }) {
  const builtins = useRecord('approval-builtins', 'all', () => enterpriseApi.listApprovalBuiltins(), { failureText: '加载内置模板失败' });
  // `idOf` must return the same key that the cards look up in `busyIds`, otherwise no card would
  // show its progress. The save is filed under the name that the template list also uses for its
  // ledger.
  const clone = useSave(
    'approval-templates',
    ({ key }: ApprovalBuiltinTemplate, call) => enterpriseApi.cloneApprovalBuiltin(key, call.requestKey),
    { idOf: builtin => builtin.key, success: (_, { name }) => `已添加“${name}”模板`, failure: '添加模板失败' },
  );
  // A failed save leaves the dialog open, so that the user can try again or pick another template.
  const add = async (builtin: ApprovalBuiltinTemplate) => (await clone.run(builtin)).ok && onClose();

  // Groups follow the order of `approvalTemplateGroups`, not that of the response. A group without
  // templates is still drawn, with a count of 0, and a template appears only if its `groupKey`
  // equals a group's key.
  function drawGroup({ key, label, icon: Icon }: (typeof approvalTemplateGroups)[number], all: ApprovalBuiltinTemplate[]) {
    const members = all.filter(builtin => builtin.groupKey === key);
    const tile = (
      <Box sx={iconTile(brandColor.main, cleanTokens.color.brandSoft)}>
        <Icon fontSize="small" />
      </Box>
    );
    return (
      <ApprovalOverlaySection key={key} title={label} description={`${members.length} 个模板`} actions={tile}>
        <Box sx={cardGrid}>
          {members.map(builtin => (
            <BuiltinCard
              key={builtin.key}
              builtin={builtin}
              icon={<Icon fontSize="small" color="action" />}
              adding={clone.busyIds.has(builtin.key)}
              disabled={clone.busy}
              onAdd={() => add(builtin)}
            />
          ))}
        </Box>
      </ApprovalOverlaySection>
    );
  }

  return (
    <ApprovalOverlay
      title="添加审批模板"
      description="从内置模板开始配置，添加后只属于当前团队"
      icon={<TemplatesIcon />}
      closeLabel="关闭模板库"
      width={920}
      busy={clone.busy}
      onClose={onClose}
    >
      <RecordBody record={builtins} minHeight={300}>
        {({ templates }) => <Box sx={column}>{approvalTemplateGroups.map(group => drawGroup(group, templates))}</Box>}
      </RecordBody>
    </ApprovalOverlay>
  );
}

/**
 * `adding` concerns this card alone, while `disabled` holds for all cards during a save. With two
 * cards and the first being added, both buttons are disabled but only the first shows the spinner.
 */
function BuiltinCard(props: { builtin: ApprovalBuiltinTemplate; icon: ReactNode; adding: boolean; disabled: boolean; onAdd(): void }) {
  const { name, description, enabledByDefault } = props.builtin;
  // Is `false` for a template that is not enabled by default; spreading `false` adds nothing, so
  // the card keeps its plain outline.
  const tint = enabledByDefault && { borderColor: designTokens.brand[200], backgroundColor: designTokens.brand[50] };
  return (
    <Box role="group" aria-label={name} sx={{ ...outlined, ...tint, display: 'flex', flexDirection: 'column', gap: 1, p: 1.5 }}>
      <Box sx={{ ...spreadRow, alignItems: 'flex-start' }}>
        <div>
          <Box sx={{ fontWeight: 600 }}>{name}</Box>
          {enabledByDefault && <ToneChip label="新团队默认启用" tone="warning" sx={{ mt: 0.5 }} />}
        </div>
        {props.icon}
      </Box>
      <Caption>{description}</Caption>
      <Button
        variant="outlined"
        startIcon={props.adding ? <Spinner placement="inline" color="inherit" /> : <AddIcon />}
        disabled={props.disabled}
        onClick={props.onAdd}
        sx={{ mt: 'auto' }}
      >
        {props.adding ? '添加中' : '添加模板'}
      </Button>
    </Box>
  );
}
