/*
 * Turns a list of entries into tabs and hands the id of the picked one to the caller without the
 * event.
 */
import Tab from '@mui/material/Tab';
import type { ComponentType } from 'react';
import { PersonnelTabs } from './personnel';

/** `PersonnelTabs` drawn from a list. */
export function TabStrip<Id extends string>({
  label,
  tabs,
  value,
  onChange,
  ...markers
}: {
  label: string;
  tabs: readonly { id: Id; label: string; Icon?: ComponentType }[];
  value: Id;
  /**
   * `NoInfer` leaves the ids to be inferred from `tabs` and `value`, not from the handler.
   */
  onChange(id: NoInfer<Id>): void;
  [marker: `data-${string}`]: string;
}) {
  return (
    <PersonnelTabs {...markers} aria-label={label} value={value} onChange={(_, id) => onChange(id)}>
      {tabs.map(({ id, label, Icon }) => (
        <Tab key={id} value={id} label={label} icon={Icon && <Icon />} iconPosition="start" />
      ))}
    </PersonnelTabs>
  );
}
