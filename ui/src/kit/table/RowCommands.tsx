import { type Command, Hinted, usePress } from '../overlay/commands';

/**
 * A row's actions as buttons. They are plain elements styled by the table, because a long table renders hundreds of them while scrolling.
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
