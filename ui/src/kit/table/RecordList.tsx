/*
 * Puts a section header with an add button above a `LedgerBody`, which handles loading, failure,
 * emptiness and paging and calls back with the rows. Each row becomes a bordered list item with
 * its name, optional extra content and command buttons, which wrap below the name when space is
 * short.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import type { ReactNode } from 'react';
import { type Ledger, ownId } from '../data';
import { PersonnelSectionHeader, uiColors } from '../layout';
import { type Command, CommandButton } from '../overlay/commands';
import { LedgerBody } from './LedgerBody';

/** The few records of a settings page, one box each, under a head with the button that adds one. */
export function RecordList<Row>({
  ledger,
  title,
  description,
  addText,
  onAdd,
  empty,
  nameOf,
  children,
  commands,
}: {
  /**
   * The header's add button stays disabled until `ledger.read` is truthy.
   */
  ledger: Ledger<Row>;
  title: string;
  description: string;
  addText: string;
  onAdd(): void;
  /**
   * Merged with `addText` and `onAdd`, so the empty state offers the same add action as the
   * header.
   */
  empty: { title: string; description: string };
  /**
   * `NoInfer` leaves the row type to be inferred from the other props, such as `ledger`. The name
   * is also passed to each command button as `of`.
   */
  nameOf(row: NoInfer<Row>): string;
  /** Shown below the name. */
  children?(row: Row): ReactNode;
  /**
   * Called for each row on every render; labels must be unique within a row because they are the
   * keys.
   */
  commands(row: Row): Command[];
}) {
  // With `pager="pages"`, 8 records at a page size of 20 show no pager on page 1.
  return (
    <>
      <PersonnelSectionHeader
        title={title}
        description={description}
        actions={
          <Button variant="contained" disabled={!ledger.read} onClick={onAdd}>
            {addText}
          </Button>
        }
        style={{ mb: 1.5 }}
      />
      <LedgerBody ledger={ledger} pager="pages" empty={{ ...empty, actionLabel: addText, onAction: onAdd }}>
        {rows => (
          <Box component="ul" sx={{ display: 'grid', gap: 1, m: 0, p: 0, listStyle: 'none' }}>
            {rows.map(row => (
              <Box
                component="li"
                key={ownId(row)}
                sx={{
                  display: 'flex',
                  flexWrap: 'wrap',
                  alignItems: 'center',
                  gap: 1,
                  px: 1.5,
                  py: 1.25,
                  border: `1px solid ${uiColors.border}`,
                  borderRadius: '8px',
                }}
              >
                <Box sx={{ flex: '1 1 240px', minWidth: 0 }}>
                  <Box sx={{ fontWeight: 600, overflowWrap: 'anywhere' }}>{nameOf(row)}</Box>
                  {children?.(row)}
                </Box>
                {commands(row).map(command => (
                  <CommandButton key={command.label} command={command} variant="outlined" of={nameOf(row)} />
                ))}
              </Box>
            ))}
          </Box>
        )}
      </LedgerBody>
    </>
  );
}
