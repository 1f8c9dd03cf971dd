/*
 * Shows the whole archive read-only before it is submitted. `reviewSections` turns the payload and
 * the organisation data into plain sections of label and value pairs, and `ArchiveReviewStep`
 * draws them all in the same way. Values stay empty strings up to the drawing, where one place
 * supplies the text for a blank.
 */
import type { HrEmployeeArchivePayload } from '../../../../../../common/api/hr';
import { Box, isHrFeatureEnabled, NoticeAlert, Typography, uiColors } from '../../../../kit';
import {
  fieldText,
  HR_ARCHIVE_BANK_FIELDS,
  HR_ARCHIVE_BASE_FIELDS,
  HR_ARCHIVE_DOCUMENT_FIELDS,
  HR_ARCHIVE_EMPLOYMENT_FIELDS,
  HR_ARCHIVE_LIST_SECTIONS,
  HR_ARCHIVE_RESIGNATION_FIELDS,
  HR_ARCHIVE_SALARY_FIELDS,
  type HrArchiveFieldDefinition,
} from '../model/archiveFields';
import { yesNoText } from '../model/archiveTexts';
import { ArchiveFormSection, equalColumns } from './formPieces';
import type { Organisation } from './useOrganisation';

/**
 * An empty value means "not filled in" and is shown as such in a paler colour. The label serves as
 * the React key, so it has to be unique within its section.
 */
type Item = [label: string, value: string];
type ReviewProps = { payload: HrEmployeeArchivePayload; organisation: Organisation };

/**
 * Takes labels and order from the same field tables that define the form, so a field added to a
 * table shows up here without further work.
 */
const itemsOf = (group: object, table: HrArchiveFieldDefinition[]) =>
  table.map(({ key, label }): Item => [label, fieldText(group, table, key)]);

/**
 * Pure mapping from data to text. A value that needs its own wording for a blank, such as "未分配"
 * for the department, gets it here, before the general "未填写" would apply.
 */
function reviewSections({ payload, organisation }: ReviewProps): { title: string; description: string; items: Item[] }[] {
  const { employment, linkedAccounts } = payload;
  // Decides both whether the department rows appear and whether the section's description mentions
  // the organisation.
  const hasDepartments = isHrFeatureEnabled('department');
  const departments: Item[] = [
    ['所属部门', organisation.departmentLabel || '未分配'],
    ['负责部门', organisation.managedLabel || '未设置'],
  ];
  // Undefined if no account is marked as primary or the marked one is no longer among the linked
  // accounts. Both cases read "未设置" below.
  const primary = linkedAccounts.find(account => account.userId === payload.primaryLinkedAccountUserId);
  // `as const` keeps the literal names, so that each can index both the payload and the section
  // table.
  const lists = ['contracts', 'emergencyContacts', 'educations', 'workExperiences'] as const;
  // Three values depend on more than one field. An unset long-term flag reads "否" instead of
  // "未填写". A supervisor id whose person can't be found reads "直属上级不可用", which tells it apart from
  // no supervisor at all. The resignation fields are listed just for the status `resigned`, so
  // leftovers from an earlier status stay out of sight.
  return [
    { title: '基础信息', description: '员工个人身份与联系方式', items: itemsOf(payload.base, HR_ARCHIVE_BASE_FIELDS) },
    {
      title: '证件信息',
      description: '证件类型、号码与有效期',
      items: [
        ...itemsOf(payload.document, HR_ARCHIVE_DOCUMENT_FIELDS),
        ['证件长期有效', yesNoText(payload.document.isLongTermValid) || '否'],
      ],
    },
    {
      title: '任职信息',
      description: hasDepartments ? '组织归属与当前任职状态' : '员工当前任职状态',
      items: [
        ...(hasDepartments ? departments : []),
        ['直属上级', organisation.supervisor?.realName ?? (organisation.supervisorId ? '直属上级不可用' : '未设置')],
        ...itemsOf(employment, HR_ARCHIVE_EMPLOYMENT_FIELDS),
        ...(employment.employmentStatus === 'resigned' ? itemsOf(employment, HR_ARCHIVE_RESIGNATION_FIELDS) : []),
      ],
    },
    {
      title: '基础薪资',
      description: '用于薪酬公式与核算模板的员工基础值',
      items: itemsOf(payload.compensation, HR_ARCHIVE_SALARY_FIELDS),
    },
    { title: '银行信息', description: '工资卡开户信息', items: itemsOf(payload.bankAccount, HR_ARCHIVE_BANK_FIELDS) },
    {
      title: '补充资料',
      description: '关联账号、合同与经历完成情况',
      items: [
        ['关联账号', `${linkedAccounts.length} 个`],
        ['主账号', primary?.displayName || '未设置'],
        ...lists.map((name): Item => [HR_ARCHIVE_LIST_SECTIONS[name].title, `${payload[name].length} 条`]),
      ],
    },
  ];
}

export function ArchiveReviewStep(props: ReviewProps) {
  return (
    <>
      <NoticeAlert severity="info">
        <Typography sx={{ fontWeight: 600 }}>请确认档案信息</Typography>
        提交后仍可在档案详情中继续修改，未填写内容将显示为“未填写”
      </NoticeAlert>
      <Box
        data-employee-archive-review=""
        sx={{ display: 'grid', gap: 2, gridTemplateColumns: { xs: equalColumns(1), xl: equalColumns(2) } }}
      >
        {reviewSections(props).map(({ title, description, items }) => (
          <ArchiveFormSection key={title} title={title} description={description}>
            <Box component="dl" sx={{ display: 'grid', gap: 1.5, m: 0, gridTemplateColumns: { xs: equalColumns(1), sm: equalColumns(2) } }}>
              {items.map(([label, value]) => (
                <div key={label}>
                  <Typography component="dt" variant="caption" sx={{ color: uiColors.subtle }}>
                    {label}
                  </Typography>
                  <Typography component="dd" title={value} sx={{ overflowWrap: 'anywhere', color: value ? undefined : uiColors.subtle }}>
                    {value || '未填写'}
                  </Typography>
                </div>
              ))}
            </Box>
          </ArchiveFormSection>
        ))}
      </Box>
    </>
  );
}
