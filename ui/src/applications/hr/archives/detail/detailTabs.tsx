/*
 * Renders the four content tabs of the archive drawer from a single loaded archive, without
 * fetching or changing anything. Each tab turns parts of the archive into label and value rows,
 * passing coded choices through the shared field definitions to get their text. Two conventions
 * run through the rows: a row that is `false` vanishes, while a row with an empty value stays and
 * shows a dash. Attachments are divided among the tabs, by category for identity and general files
 * and by record key for education and work files.
 */
import { type HrEmployeeArchive, hasArchiveValue } from '../../../../../../common/api/hr';
import {
  ClockIcon,
  DescriptionIcon,
  formatMoney,
  isHrFeatureEnabled,
  Link,
  LinkIcon,
  MemberIcon,
  outsideLink,
  Paper,
} from '../../../../kit';
import { AttachmentIcon, BadgeIcon, BankIcon, ContactIcon, HomeIcon, PayIcon, SchoolIcon, WorkIcon } from '../../icons';
import { EmployeeTagChips } from '../EmployeeTagChips';
import { LinkedAccountCards } from '../LinkedAccountCards';
import {
  fieldText,
  HR_ARCHIVE_BASE_FIELDS,
  HR_ARCHIVE_DOCUMENT_FIELDS,
  HR_ARCHIVE_EMPLOYMENT_FIELDS,
  HR_ARCHIVE_LIST_SECTIONS as lists,
} from '../model/archiveFields';
import { archiveItemKey, certificateGroup, listArchiveAttachments, workEvidenceGroup } from '../model/archivePayload';
import { ageText, departmentText, joinFilled, serviceLengthText, yesNoText } from '../model/archiveTexts';
import { ArchiveAttachmentGrid, ArchiveDetailRows, ArchiveDetailSection, EmptyLine } from './detailPieces';

type TabProps = { archive: HrEmployeeArchive };

/**
 * The two sides of the identity document, shown beside the document details rather than under
 * general attachments.
 */
const identityCategories = ['identity_front', 'identity_back'];
/**
 * Categories held back from the general attachment list. The education and work tabs look up
 * attachments for their own records. A category missing from this list appears among the general
 * attachments, so a new dedicated place for a category needs an entry here to avoid showing the
 * file twice.
 */
const shownElsewhere = [...identityCategories, 'education_certificate', 'work_evidence'];
/**
 * Gives "5 天" for the value "5" and the unit "天". Without a value it gives `false`, which the
 * table shows as a dash, so a unit never stands alone.
 */
const withUnit = (value: string | undefined, unit: string) => hasArchiveValue(value) && `${value} ${unit}`;

export function ArchiveBaseInfoTab({ archive: { base, document, bankAccount, emergencyContacts, attachments } }: TabProps) {
  // Looks up the display text of a coded base field, such as gender, where the raw value would be
  // a code.
  const choice = (key: string) => fieldText(base, HR_ARCHIVE_BASE_FIELDS, key);
  // When the document is marked as valid for the long term, the expiry row shows that wording and
  // ignores any `validUntil` date still stored. Identity images and the remaining attachments come
  // from the same list through opposite category filters, so a file is not shown in both sections.
  return (
    <>
      <ArchiveDetailSection title="个人信息" icon={<MemberIcon />}>
        <ArchiveDetailRows
          rows={[
            ['真实姓名', base.realName],
            ['年龄', ageText(base.birthDate)],
            ['性别', choice('gender')],
            ['出生日期', base.birthDate],
            ['国籍', base.nationality],
            ['民族', base.ethnicity],
            ['政治面貌', base.politicalStatus],
            ['手机号', base.mobile],
            ['邮箱', base.email],
            ['婚姻状况', choice('maritalStatus')],
            ['联系地址', base.contactAddress, 'full'],
          ]}
        />
      </ArchiveDetailSection>
      <ArchiveDetailSection title="证件信息" icon={<BadgeIcon />}>
        <ArchiveDetailRows
          rows={[
            ['证件类型', fieldText(document, HR_ARCHIVE_DOCUMENT_FIELDS, 'documentType')],
            ['证件号码', document.documentNumber],
            ['有效期起', document.validFrom],
            ['有效期止', yesNoText(document.isLongTermValid) === '是' ? '长期有效' : document.validUntil],
          ]}
        />
        <ArchiveAttachmentGrid rows={attachments.filter(file => identityCategories.includes(file.category))} emptyText="暂无证件图片" />
      </ArchiveDetailSection>
      <ArchiveDetailSection title="居住与户籍" icon={<HomeIcon />}>
        <ArchiveDetailRows
          rows={[
            ['户口类型', choice('householdType')],
            ['籍贯', base.nativePlace],
            ['户口所在地', base.householdAddress, 'full'],
          ]}
        />
      </ArchiveDetailSection>
      <ArchiveDetailSection title="紧急联系人" icon={<ContactIcon />}>
        {emergencyContacts.length === 0 && <EmptyLine>暂无紧急联系人</EmptyLine>}
        {emergencyContacts.map((contact, index) => (
          <ArchiveDetailRows
            key={index}
            bordered
            rows={[
              ['联系人', contact.name],
              ['联系电话', contact.mobile],
              ['与员工关系', fieldText(contact, lists.emergencyContacts.fields, 'relationship')],
              ['工作地址', contact.workAddress],
            ]}
          />
        ))}
      </ArchiveDetailSection>
      <ArchiveDetailSection title="银行信息" icon={<BankIcon />}>
        <ArchiveDetailRows
          rows={[
            ['开户银行', bankAccount.bankName],
            ['银行支行', bankAccount.bankBranchName],
            ['开卡地址', joinFilled([bankAccount.cardProvince, bankAccount.cardCity, bankAccount.cardDistrict], ' ')],
            ['银行卡号', bankAccount.bankCardNumber],
          ]}
        />
      </ArchiveDetailSection>
      <ArchiveDetailSection title="附件材料" icon={<AttachmentIcon />}>
        <ArchiveAttachmentGrid rows={attachments.filter(file => !shownElsewhere.includes(file.category))} />
      </ArchiveDetailSection>
    </>
  );
}

export function ArchiveEmploymentTab({ archive }: TabProps) {
  const { employment, compensation, linkedAccounts } = archive;
  // Compares the stored code, not the translated text. The three resignation rows depend on it, so
  // dates or a reason left in the archive stay hidden for an employee with another status.
  const isResigned = employment.employmentStatus === 'resigned';
  // Department and attendance rows depend on feature switches and disappear when the feature is
  // off. With the feature on but no data, the row remains with a dash. Both lengths of service use
  // the same calculation from different starts: the first job for total working years, the hire
  // date for time in this company.
  return (
    <>
      <ArchiveDetailSection title="任职信息" icon={<WorkIcon />}>
        <ArchiveDetailRows
          rows={[
            ['别名', employment.aliasName],
            isHrFeatureEnabled('department') && ['部门', departmentText(employment)],
            ['职位', employment.positionName],
            ['职级', employment.jobLevel],
            ['工号', employment.employeeNo],
            ['入职时间', employment.hireDate],
            ['在职状态', fieldText(employment, HR_ARCHIVE_EMPLOYMENT_FIELDS, 'employmentStatus')],
            isHrFeatureEnabled('attendance') && ['打卡规则', employment.attendanceRule?.ruleName.trim()],
            ['员工分类', <EmployeeTagChips key="tags" tags={archive.tags} />],
            ['首次工作', employment.careerStartDate],
            ['工龄', serviceLengthText(employment.careerStartDate)],
            ['司龄', serviceLengthText(employment.hireDate)],
            ['调休假期', withUnit(employment.compTimeBalanceDays, '天')],
            ['年假', withUnit(employment.annualLeaveBalanceDays, '天')],
            isResigned && ['离职时间', employment.resignationDate],
            isResigned && ['离职计薪时间', employment.finalPayrollDate],
            isResigned && ['离职原因', employment.resignationReason, 'full'],
          ]}
        />
      </ArchiveDetailSection>
      <ArchiveDetailSection title="基础薪资" icon={<PayIcon />}>
        <ArchiveDetailRows
          rows={[
            ['基本工资', formatMoney(compensation.baseSalary, '')],
            ['绩效工资', formatMoney(compensation.performanceSalary, '')],
          ]}
        />
      </ArchiveDetailSection>
      <ArchiveDetailSection title="关联账号" icon={<LinkIcon />}>
        {linkedAccounts.length === 0 ? (
          <EmptyLine>暂未关联账号</EmptyLine>
        ) : (
          <LinkedAccountCards place="detail" accounts={linkedAccounts} primaryUserId={archive.primaryLinkedAccountUserId} />
        )}
      </ArchiveDetailSection>
      <ArchiveDetailSection title="试用期与社保" icon={<ClockIcon />}>
        <ArchiveDetailRows
          rows={[
            ['试用期', withUnit(employment.probationMonths, '个月')],
            ['试用期到期日', employment.probationEndDate],
            ['转正日期', employment.regularizationDate],
          ]}
        />
      </ArchiveDetailSection>
      <ContractsSection archive={archive} />
    </>
  );
}

/**
 * Lists the contracts in the order of the archive, one bordered table each. The index is enough as
 * a key here, since the rows are only displayed and hold no state of their own.
 */
function ContractsSection({ archive: { contracts } }: TabProps) {
  return (
    <ArchiveDetailSection title="合同信息" icon={<DescriptionIcon />}>
      {contracts.length === 0 && <EmptyLine>暂无合同信息</EmptyLine>}
      {contracts.map((contract, index) => {
        // When no link can be made from the address, the link row falls back to a dash instead of
        // showing dead text.
        const link = outsideLink(contract.contractUrl);
        // The period is put together here because a template string is never empty, so the table's
        // own dash would not apply. A start of "2024-01-01" without an end reads "2024-01-01 至 —",
        // and with neither date both sides are dashes.
        return (
          <ArchiveDetailRows
            key={index}
            bordered
            rows={[
              ['合同类型', fieldText(contract, lists.contracts.fields, 'agreementType')],
              ['期限类型', fieldText(contract, lists.contracts.fields, 'termType')],
              ['合同公司', contract.contractCompany],
              ['合同期限', `${contract.startDate || '—'} 至 ${contract.endDate || '—'}`],
              ['合同链接', link && <Link {...link}>查看合同</Link>, 'full'],
            ]}
          />
        );
      })}
    </ArchiveDetailSection>
  );
}

/**
 * Gives the empty message a frame of its own, as a tab without records has no section around it.
 */
const EmptyCard = ({ children }: { children: string }) => (
  <Paper variant="outlined" sx={{ p: 2 }}>
    <EmptyLine>{children}</EmptyLine>
  </Paper>
);

/**
 * Shows one section per education record, in stored order.
 */
export function ArchiveEducationTab({ archive }: TabProps) {
  if (archive.educations.length === 0) return <EmptyCard>暂无教育经历</EmptyCard>;
  // A record without a school name is titled by its position, counted from one: the second becomes
  // "教育经历 2". Certificates are found through the key of the record and not through its position,
  // so the group built here must match the one under which the files were stored.
  return archive.educations.map((education, index) => (
    <ArchiveDetailSection key={index} title={education.schoolName || `教育经历 ${index + 1}`} icon={<SchoolIcon />}>
      <ArchiveDetailRows
        rows={[
          ['专业', education.majorName],
          ['学历', education.educationLevel],
          ['入学时间', education.enrollmentDate],
          ['毕业时间', education.graduationDate],
          ['取得学位', yesNoText(education.degreeObtained)],
          ['第一学历', yesNoText(education.isFirstEducation)],
          ['教学方式', fieldText(education, lists.educations.fields, 'teachingMode')],
          ['教育序号', education.sequenceNo],
        ]}
      />
      <ArchiveAttachmentGrid rows={listArchiveAttachments(archive, certificateGroup(archiveItemKey(education)))} emptyText="暂无证书材料" />
    </ArchiveDetailSection>
  ));
}

/**
 * Follows the same pattern as the education tab, with evidence files looked up by the key of the
 * work record.
 */
export function ArchiveWorkExperienceTab({ archive }: TabProps) {
  if (archive.workExperiences.length === 0) return <EmptyCard>暂无工作经历</EmptyCard>;
  // The fallback title is numbered from one, so a first record without a company name reads "工作经历
  // 1".
  return archive.workExperiences.map((work, index) => (
    <ArchiveDetailSection key={index} title={work.companyName || `工作经历 ${index + 1}`} icon={<WorkIcon />}>
      <ArchiveDetailRows
        rows={[
          ['担任职位', work.positionName],
          ['竞业禁止', yesNoText(work.hasNonCompete)],
          ['入职时间', work.startDate],
          ['离职时间', work.endDate],
          ['离职原因', work.resignationReason, 'full'],
          ['证明人', work.referenceName],
          ['证明人电话', work.referenceMobile],
          ['证明人职位', work.referencePosition],
          ['备注', work.remark, 'full'],
        ]}
      />
      <ArchiveAttachmentGrid rows={listArchiveAttachments(archive, workEvidenceGroup(archiveItemKey(work)))} emptyText="暂无相关资料" />
    </ArchiveDetailSection>
  ));
}
