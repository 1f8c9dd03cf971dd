/*
 * Stacks a name and its caption lines in a fragment, so the surrounding cell keeps control of
 * layout; without notes, only the name appears.
 */
import type { ReactNode } from 'react';
import { Typography } from '../../kit';

/** A bold name with secondary lines below it. */
export function NameCell({ name, notes = [] }: { name: ReactNode; notes?: ReactNode[] }) {
  return (
    <>
      <b>{name}</b>
      {notes.map((note, index) => (
        <Typography key={index} component="div" variant="caption" color="textSecondary">
          {note}
        </Typography>
      ))}
    </>
  );
}
