/*
 * Joins the shared group labels with icons for display.
 */
import { approvalGroupLabels } from '../../../../../common/approval';
import { ApplicationsIcon, CalendarIcon } from '../../../kit';
import { BadgeIcon, OfficeIcon, PaymentsIcon } from '../icons';

/**
 * A new group needs an entry here too: the cast below hides a missing icon from the compiler.
 */
const icons = {
  attendance: CalendarIcon,
  finance: PaymentsIcon,
  administration: OfficeIcon,
  personnel: BadgeIcon,
  other: ApplicationsIcon,
};

export const approvalTemplateGroups = Object.entries(approvalGroupLabels).map(([key, label]) => ({
  key,
  label,
  icon: icons[key as keyof typeof icons],
}));

/**
 * An unknown group shows its raw key.
 */
export const groupLabelOf = (groupKey: string) => approvalTemplateGroups.find(({ key }) => key === groupKey)?.label ?? groupKey;
