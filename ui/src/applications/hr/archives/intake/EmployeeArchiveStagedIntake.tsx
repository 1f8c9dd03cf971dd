/*
 * Renders the form where a user collects documents and types a few basic fields before an archive
 * is built. The parent owns `sources`; each edit here calls `onChange` with a new object, and only
 * the warning text is local state. Files from the drop zone and from the buttons pass through the
 * same check in `add`, which refuses the whole batch or merges it. The parent also takes over from
 * here, through `onStart` for AI reading or `onManualEntry` without it.
 */
import { useState } from 'react';
import {
  Box,
  Button,
  chooseFiles,
  DateField,
  FileDrop,
  followEnter,
  formatFileSize,
  MenuItem,
  NoticeAlert,
  PageHeader,
  PersonnelPanel,
  PersonnelSectionHeader,
  RemoveButton,
  TextField,
  Typography,
  useLatest,
} from '../../../../kit';
import { ArchiveFieldGrid } from '../editor/formPieces';
import {
  addFiles,
  batchProblem,
  chosenFiles,
  type EmployeeArchiveIntakeSources,
  type EmployeeArchiveQuickCreate,
  type IntakeTarget,
} from './intakeSources';

interface IntakeProps {
  sources: EmployeeArchiveIntakeSources;
  /**
   * True while the parent runs an intake, so that the sources can't be edited under it.
   */
  disabled: boolean;
  onChange(sources: EmployeeArchiveIntakeSources): void;
  /** Continues without AI parsing. */
  onManualEntry(): void;
  onStart(): void;
}

/**
 * The picker's filter only narrows the choice; `batchProblem` does the real check, which dropped
 * files need as well.
 */
const papers = 'image/*,.pdf,.doc,.docx';
/**
 * Certificates and bank cards take images alone, which matches `addFiles`: it filters other files
 * out of those two kinds.
 */
const typedButtons: { label: string; target: IntakeTarget; accept: string }[] = [
  { label: '毕业证', target: 'graduationCertificates', accept: 'image/*' },
  { label: '银行卡', target: 'bankCard', accept: 'image/*' },
  { label: '劳动合同', target: 'contracts', accept: papers },
  { label: '简历', target: 'resumes', accept: papers },
];

/** The first screen of a new archive: the employee's documents, or the few fields that an archive needs. */
export function EmployeeArchiveStagedIntake(props: IntakeProps) {
  const { sources, disabled, onChange } = props;
  const [problem, setProblem] = useState<string>();
  // `add` may run long after the render that created it, because the file picker stays open
  // meanwhile, so it reads the sources from here instead of from its closure.
  const latest = useLatest(sources);
  const chosen = chosenFiles(sources);

  async function add(target: IntakeTarget, files: File[]) {
    if (files.length === 0) return;
    // The batch is taken or refused whole: with 19 files held, adding two gives a warning and
    // neither is added.
    const found = batchProblem(latest.current, files);
    setProblem(found);
    if (!found) onChange(addFiles(latest.current, target, files));
  }
  const choose = async (target: IntakeTarget, accept: string) =>
    add(target, await chooseFiles({ accept, multiple: target !== 'bankCard' }));

  return (
    <Box
      data-employee-archive-staged-intake=""
      sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1.5, maxWidth: 880, mx: 'auto' }}
    >
      <PageHeader
        heading="h2"
        title="快速建档"
        description="先创建员工，完整资料可以稍后分区完善。"
        actions={
          <Button variant="outlined" disabled={disabled} onClick={props.onManualEntry}>
            进入完整档案编辑
          </Button>
        }
      />
      {problem && (
        <NoticeAlert severity="warning" colorMode="semantic">
          {problem}
        </NoticeAlert>
      )}
      <PersonnelPanel data-business-ai-entry="personnel">
        <FileDrop
          intake={{ busy: disabled, add: files => add('dropZone', files), choose: () => choose('dropZone', papers) }}
          title="拖入身份证、合同或简历，AI 帮你填"
          hint="支持图片、PDF、Word；识别结果会填入下方档案表单"
          chooseText="选择文件"
        />
        <Box component="ul" sx={{ m: 0, mt: 1, p: 0 }}>
          {chosen.map(({ label, file, without }, index) => (
            <Box component="li" key={index} sx={{ display: 'flex', alignItems: 'center', gap: 1.5, py: 0.5 }}>
              <Typography noWrap sx={{ flex: 1 }}>
                {label} · {file.name}
              </Typography>
              <Typography variant="caption" color="textSecondary">
                {formatFileSize(file.size)}
              </Typography>
              <RemoveButton label={`删除${file.name}`} disabled={disabled} onClick={() => onChange(without)} />
            </Box>
          ))}
        </Box>
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, mt: 0.5 }}>
          {typedButtons.map(({ label, target, accept }) => (
            <Button key={target} color="inherit" disabled={disabled} onClick={() => choose(target, accept)}>
              ＋ {label}
            </Button>
          ))}
          <Button
            data-start-employee-archive-intake=""
            variant="outlined"
            disabled={disabled || chosen.length === 0}
            onClick={props.onStart}
            sx={{ ml: 'auto' }}
          >
            AI 识别资料并继续
          </Button>
        </Box>
      </PersonnelPanel>
      <QuickCreatePanel {...props} />
    </Box>
  );
}

/**
 * Edits the typed fields inside `sources.quick` and offers creation without AI. Documents already
 * chosen are still uploaded and attached on that path.
 */
function QuickCreatePanel({ sources, disabled, onChange, onManualEntry }: IntakeProps) {
  const { quick } = sources;
  // The type check lets any string through for a computed key, so `employmentStatus` stays valid
  // because its select offers just `active` and `intern`.
  const set = (key: keyof EmployeeArchiveQuickCreate, value: string) => onChange({ ...sources, quick: { ...quick, [key]: value } });
  // Props shared by the text fields and the select. `DateField` is wired separately because its
  // `onChange` passes the value itself, not an event.
  const field = (key: keyof EmployeeArchiveQuickCreate) => ({
    value: quick[key],
    disabled,
    onChange: (event: { target: { value: string } }) => set(key, event.target.value),
  });
  // Spaces alone don't count as a name or number. This gates only the button below; the header's
  // full-edit button calls the same `onManualEntry` without the check.
  const isComplete = quick.realName.trim() && quick.employeeNo.trim() && quick.hireDate;
  return (
    <PersonnelPanel ref={followEnter}>
      <PersonnelSectionHeader title="创建档案所需" style={{ mb: 1 }} />
      <ArchiveFieldGrid>
        <TextField label="姓名" required {...field('realName')} />
        <TextField label="工号" required {...field('employeeNo')} />
        <DateField label="入职日期" required value={quick.hireDate} disabled={disabled} onChange={value => set('hireDate', value)} />
        <TextField label="手机号（选填）" {...field('mobile')} />
        <TextField label="职位（选填）" {...field('positionName')} />
        <TextField label="在职状态" select {...field('employmentStatus')}>
          <MenuItem value="active">在职</MenuItem>
          <MenuItem value="intern">实习</MenuItem>
        </TextField>
      </ArchiveFieldGrid>
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', mt: 2 }}>
        <Typography variant="caption" color="textSecondary">
          其余资料创建后继续完善
        </Typography>
        <Button data-start-employee-archive-manual-entry="" variant="contained" disabled={disabled || !isComplete} onClick={onManualEntry}>
          创建员工档案
        </Button>
      </Box>
    </PersonnelPanel>
  );
}
