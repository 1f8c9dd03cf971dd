/*
 * Edits the rules of a template: who may start the approval, and a series of on/off permissions.
 * The component keeps no state; each input sends a complete new rules object through `onChange`,
 * built from the current props. The flow is not edited here, only opened through `onOpenFlow`.
 */
import { Fragment } from 'react';
import type { ApprovalTemplateRules } from '../../../../../common/api/approval';
import { approvalRuleSwitches } from '../../../../../common/approval';
import { ApprovalOverlaySection, Box, Button, choicesOf, ForwardIcon, Switch, uiColors } from '../../../kit';
import { ListInput, SelectInput } from '../fields';
import { column, outlined, row, spreadRow } from '../look';
import { Named, PaneHeading } from '../texts';

export function ApprovalRuleSettings(props: {
  rules: ApprovalTemplateRules;
  /**
   * Takes the whole object, because the designer puts it in the draft in place of the old rules. A
   * partial object would drop the remaining settings.
   */
  onChange(rules: ApprovalTemplateRules): void;
  /**
   * The dialog it opens is rendered by the designer beside the tab content, not inside this
   * component.
   */
  onOpenFlow(): void;
}) {
  const { rules, onChange } = props;
  const { visibility } = rules;
  // Merges on two levels, so the other rules and the other visibility settings survive. Changing
  // `mode` to `all` hides the two id lists but keeps their entries, and they reappear on switching
  // back to `selected`.
  const changeVisibility = (change: Partial<typeof visibility>) => onChange({ ...rules, visibility: { ...visibility, ...change } });
  const openFlow = (
    <Button variant="contained" onClick={props.onOpenFlow} sx={{ alignSelf: 'center' }}>
      设置审批流程
    </Button>
  );
  // The three flow steps are a fixed illustration and don't change with the template's flow. The
  // switches come from `approvalRuleSwitches`, so an entry there adds a row here. A rule that has
  // never been set is undefined and shows as off, because only `true` counts as on.
  return (
    <Box sx={{ ...column, maxWidth: 1040, pb: 2 }}>
      <PaneHeading title="规则设置">配置模板可见范围、审批流程和办理权限</PaneHeading>
      <ApprovalOverlaySection title="可见范围" description="只有可见范围内的员工可以发起此审批">
        <Box sx={{ ...column, maxWidth: 480, pt: 1 }}>
          <SelectInput
            label="适用范围"
            options={choicesOf({ all: '全团队可见', selected: '指定部门和员工档案' })}
            value={visibility.mode}
            onChange={mode => changeVisibility({ mode })}
          />
          {visibility.mode === 'selected' && (
            <>
              <ListInput
                label="部门 ID"
                helperText="多个部门用逗号分隔"
                separator=","
                value={visibility.departmentIds}
                onChange={departmentIds => changeVisibility({ departmentIds })}
              />
              <ListInput
                label="员工档案 ID"
                helperText="多个员工用逗号分隔"
                separator=","
                value={visibility.archiveIds}
                onChange={archiveIds => changeVisibility({ archiveIds })}
              />
            </>
          )}
        </Box>
      </ApprovalOverlaySection>
      <ApprovalOverlaySection title="审批流程" description="支持会签、或签、上级审批和条件分支" actions={openFlow}>
        <Box sx={{ ...row, flexWrap: 'wrap' }}>
          {['申请人', '直属上级审批', '审批结束'].map((step, index) => (
            <Fragment key={step}>
              {index > 0 && <ForwardIcon fontSize="small" color="action" />}
              <Box sx={{ ...outlined, px: 2, py: 1, backgroundColor: uiColors.canvas }}>{step}</Box>
            </Fragment>
          ))}
        </Box>
      </ApprovalOverlaySection>
      <ApprovalOverlaySection title="办理与权限">
        {approvalRuleSwitches.map(({ key, label, description }) => (
          <Box key={key} component="label" sx={{ ...spreadRow, py: 0.75 }}>
            <Named bold={false} name={label} caption={description} />
            <Switch checked={rules[key] === true} onChange={(_, on) => onChange({ ...rules, [key]: on })} />
          </Box>
        ))}
      </ApprovalOverlaySection>
    </Box>
  );
}
