/*
 * Edits the score range, ratio, description and status of each performance grade and saves all
 * grades together. The outer panel loads the stored rules, and the editor works on a copy with one
 * line per grade of the fixed list. On saving, the edits are first laid over a fresh read of the
 * rules, so that changes made elsewhere since the opening are taken into account. The answer of
 * the save then becomes the new starting point for both the merge and the check for unsaved edits.
 */
import { useRef, useState } from 'react';
import { type HrPerformanceGradeRule, isPerformanceRatio, performanceGrades } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  Box,
  Button,
  CheckIcon,
  followEnter,
  fontSizes,
  NumberField,
  PersonnelPanel,
  RecordBody,
  Spinner,
  stopAtUnsettled,
  TextField,
  type Theme,
  Typography,
  toast,
  useChanges,
  useMediaQuery,
  useOverStored,
  useRecord,
  useSave,
  useUnsavedEdits,
} from '../../../kit';

/** A line for each grade of the fixed list; rules of other grades are dropped. */
const toGradeLines = (rules: HrPerformanceGradeRule[]): HrPerformanceGradeRule[] =>
  performanceGrades.map((grade, sortOrder) => {
    // The order of the spread matters: stored values replace the defaults before them, while the
    // ratio comes last so that a stored null or undefined also becomes 1. A grade without a rule
    // starts as active, without score limits.
    const rule = rules.find(entry => entry.grade === grade);
    return { grade, minScore: null, maxScore: null, sortOrder, status: 'active', ...rule, performanceRatio: rule?.performanceRatio ?? 1 };
  });

/** Shows the editor only after the stored rules have loaded, so that defaults can't overwrite them. */
export function PerformanceGradeRulesPanel() {
  const record = useRecord('hr-grades', 'all', () => enterpriseApi.listHrPerformanceGradeRules(), { failureText: '绩效等级规则加载失败' });
  return (
    <div ref={followEnter} data-performance-grade-rules="">
      <RecordBody record={record} minHeight={260}>
        {({ rules }) => <PerformanceGradeRulesEditor stored={rules} />}
      </RecordBody>
    </div>
  );
}

/**
 * Shared by the heading line and the grade lines, so that their columns line up.
 */
const wideLine = { display: 'grid', alignItems: 'center', gap: 1.5, gridTemplateColumns: '70px 120px 120px 130px minmax(220px, 1fr) 90px' };

function PerformanceGradeRulesEditor({ stored }: { stored: HrPerformanceGradeRule[] }) {
  // `stored` only seeds the state; a later value of the prop doesn't replace what the user is
  // editing.
  const [rules, setRules] = useState(() => toGradeLines(stored));
  const { changed, settle } = useChanges(rules);
  useUnsavedEdits(changed);
  const mobile = useMediaQuery((theme: Theme) => theme.breakpoints.down('md'));
  // Gives submit the element that holds the input fields, so that it can check them before
  // sending.
  const lines = useRef<HTMLDivElement>(null);
  const save = useSave('performance-grade-rules', (sent: HrPerformanceGradeRule[]) => enterpriseApi.saveHrPerformanceGradeRules(sent), {
    success: '等级规则已保存，后续新建周期会冻结本次配置。',
    failure: '等级规则保存失败',
  });

  // The rules as last read or saved, before the user's edits. Comparing them with `rules` is what
  // tells an edit apart from a value that was there already, so they must change only together
  // with a new read or save.
  const [opened, setOpened] = useState(rules);
  const { layOver, busy: merging } = useOverStored();
  // The checks come first, then the merge with the stored rules, then the save. Each step can end
  // the submit, and the edits stay in the form.
  async function submit() {
    if (stopAtUnsettled(lines.current)) return;
    // Covers disabled grades as well, since they are sent too.
    if (!rules.every(rule => isPerformanceRatio(rule.performanceRatio))) return toast.error('绩效比例必须在0至99999.9999之间');
    // Lines are matched by grade, so a change to one grade isn't mistaken for a change to another.
    const merged = await layOver(opened, rules, {
      entryKeys: ['grade'],
      // Puts the fresh read into the same shape as `opened`; otherwise the filled-in defaults
      // would look like differences.
      read: async () => toGradeLines((await enterpriseApi.listHrPerformanceGradeRules()).rules),
      labelOf: ([grade]) => `等级 ${grade}`,
    });
    if (!merged) return;
    // Both are set before the save. If it fails, the form shows the merged rules, and the next
    // attempt compares them with the state just read instead of the older one.
    setRules(merged.value);
    setOpened(merged.current);
    const outcome = await save.run(merged.value);
    if (!outcome.ok) return;
    // Takes over what the server answered and makes it the settled state, so the form no longer
    // counts as changed.
    setRules(outcome.value.rules);
    setOpened(outcome.value.rules);
    settle(outcome.value.rules);
  }

  // Only one of the two attributes is set, depending on the layout in use.
  const marker = mobile ? 'data-performance-grade-rules-mobile' : 'data-performance-grade-rules-desktop';
  return (
    <>
      <Box ref={lines} inert={save.busy || merging} {...{ [marker]: '' }} sx={{ display: 'grid', gap: 1, overflowX: 'auto' }}>
        {!mobile && (
          <Box aria-hidden sx={{ ...wideLine, px: '13px', fontSize: fontSizes.caption, color: 'text.secondary' }}>
            {['等级', '最低分', '最高分', '绩效比例', '说明', '状态'].map(title => (
              <span key={title}>{title}</span>
            ))}
          </Box>
        )}
        {rules.map((rule, index) => (
          <PersonnelPanel
            key={rule.grade}
            compact
            role="group"
            aria-label={`等级 ${rule.grade}`}
            style={mobile ? { display: 'grid', gap: 2 } : wideLine}
          >
            <Box sx={{ fontWeight: 600, color: rule.grade.startsWith('A') ? 'primary.main' : undefined }}>
              {rule.grade}{' '}
              {mobile && (
                <Typography variant="caption" color="textSecondary">
                  绩效等级
                </Typography>
              )}
            </Box>
            <PerformanceGradeRuleFields
              rule={rule}
              mobile={mobile}
              onChange={patch => setRules(now => now.with(index, { ...now[index], ...patch }))}
            />
          </PersonnelPanel>
        ))}
      </Box>
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 2, mt: 2 }}>
        <Typography variant="caption" color="textSecondary">
          当前启用 {rules.filter(rule => rule.status !== 'inactive').length}{' '}
          个等级；启用等级必须填写明确最高分，最高分将作为员工单项考核分数上限。
        </Typography>
        <Button
          variant="contained"
          disabled={save.busy || merging}
          startIcon={save.busy ? <Spinner placement="inline" /> : <CheckIcon />}
          onClick={submit}
        >
          保存规则
        </Button>
      </Box>
    </>
  );
}

/**
 * The first entry is both the field of the rule and the key of the patch that the input sends.
 */
const numberFields = [
  ['minScore', '最低分', '不设下限'],
  ['maxScore', '最高分', '不设上限'],
  ['performanceRatio', '绩效比例', '例如：1.0'],
] as const;

/**
 * Keeps no state: each input reports only the field it changes, and the editor merges that patch
 * into the line. On wide screens the visible labels give way to the heading line, so the inputs
 * carry an aria-label in both layouts.
 */
function PerformanceGradeRuleFields({
  rule,
  mobile,
  onChange,
}: {
  rule: HrPerformanceGradeRule;
  mobile: boolean;
  onChange(patch: Partial<HrPerformanceGradeRule>): void;
}) {
  // Anything but 'inactive' counts as enabled, in line with the number shown below the list.
  const inactive = rule.status === 'inactive';
  return (
    <>
      {numberFields.map(([key, label, placeholder]) => (
        <NumberField
          key={key}
          label={mobile ? label : undefined}
          aria-label={label}
          placeholder={placeholder}
          value={rule[key]}
          onChange={number => onChange({ [key]: number })}
        />
      ))}
      <TextField
        fullWidth
        label={mobile ? '说明' : undefined}
        placeholder="例如：超额达成"
        value={rule.description ?? ''}
        onChange={event => onChange({ description: event.target.value })}
        slotProps={{ htmlInput: { 'aria-label': '说明' } }}
      />
      <Button
        variant={mobile ? 'outlined' : 'text'}
        color={inactive ? 'inherit' : 'primary'}
        onClick={() => onChange({ status: inactive ? 'active' : 'inactive' })}
      >
        {inactive ? '已停用' : '启用中'}
      </Button>
    </>
  );
}
