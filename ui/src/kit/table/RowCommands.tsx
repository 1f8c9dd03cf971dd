import { type Command, Hinted, usePress } from '../overlay/commands';

/**
 * What can be done with a row, as buttons. They are plain elements that the table's style dresses: a long table draws hundreds
 * of them while it scrolls.
 */
export function RowCommands({ commands }: { commands: Command[] }) {
  return (
    <div data-commands="">
      {commands.map(command => (
        <RowCommand key={command.label} command={command} />
      ))}
    </div>
  );
}

function RowCommand({ command }: { command: Command }) {
  const { busy, press } = usePress(command);
  return (
    <Hinted hint={command.hint}>
      <button
        type="button"
        data-danger={command.danger ? '' : undefined}
        data-positive={command.positive ? '' : undefined}
        disabled={busy || command.disabled}
        aria-pressed={command.checked}
        onClick={press}
      >
        {command.icon}
        {command.label}
      </button>
    </Hinted>
  );
}
