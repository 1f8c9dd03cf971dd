import Button from '@mui/material/Button';
import Tooltip from '@mui/material/Tooltip';
import { type ReactNode, useRef, useState } from 'react';
import type { Outcome } from '../data/outcome';
import { toast } from '../layout';
import { confirm, type Question } from './questions';
import { tryAction } from './tryAction';

/**
 * One action for a button, a menu entry and a key. With `ask` it asks for confirmation first, and the dialog stays open until the action
 * ends.
 */
export interface Command {
  label: string;
  onClick(): void | Promise<Outcome | void>;
  ask?: string | Question;
  danger?: boolean;
  /** Drawn in the success colour. */
  positive?: boolean;
  icon?: ReactNode;
  disabled?: boolean;
  /** Why it can't be used now, or what it does. */
  hint?: string;
  hidden?: boolean;
  checked?: boolean;
}

/** Runs a command as its button does, and shows any failure that hasn't been reported yet. */
export async function runCommand({ ask, danger, onClick }: Command): Promise<void> {
  const run = async () => onClick();
  if (ask) {
    const question = typeof ask === 'string' ? { message: ask } : ask;
    await confirm({ danger, ...question }, run);
    return;
  }
  const outcome = await tryAction(run);
  if (!outcome.ok && !outcome.reported) toast.error(outcome.error);
}

/** Runs a command at each press, but not again while it still runs. */
export function usePress(command: Command): { busy: boolean; press(): Promise<void> } {
  const [busy, setBusy] = useState(false);
  const running = useRef(false);
  const press = async () => {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    await runCommand(command);
    running.current = false;
    setBusy(false);
  };
  return { busy, press };
}

/** The button of one command; it can't be pressed again while the action runs. */
export function CommandButton({
  command,
  disabled,
  variant = 'text',
  of,
}: {
  command: Command;
  disabled?: boolean;
  variant?: 'text' | 'outlined';
  /** The command's subject, added to the accessible name for screen readers. */
  of?: string;
}) {
  const { busy, press } = usePress(command);
  if (command.hidden) return null;
  return (
    <Hinted hint={command.hint}>
      <Button
        variant={variant}
        color={command.danger ? 'error' : command.positive ? 'success' : 'inherit'}
        aria-label={of && `${command.label}：${of}`}
        startIcon={command.icon}
        disabled={disabled || busy || command.disabled}
        aria-pressed={command.checked}
        onClick={press}
        sx={variant === 'text' ? { minWidth: 0, px: 1 } : undefined}
      >
        {command.label}
      </Button>
    </Hinted>
  );
}

/** Shows a tooltip even over a disabled button. */
export function Hinted({ hint, children }: { hint?: string; children: ReactNode }) {
  if (!hint) return children;
  return (
    <Tooltip title={hint}>
      <span>{children}</span>
    </Tooltip>
  );
}
