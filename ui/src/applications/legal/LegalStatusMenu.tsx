/*
 * Offers the statuses other than the current one in a menu and hands the chosen one to onChange.
 * The anchor element both positions the menu and tells whether it is open, while busy blocks the
 * button until the returned promise settles. The new status is not kept here; it has to come back
 * through value.
 */
import { useState } from 'react';
import { Button, type Choice, Menu, MenuItem } from '../../kit';

/** Moves a record to another status straight from its row. */
export function LegalStatusMenu({
  value,
  options,
  label,
  onChange,
}: {
  value: string;
  options: Choice[];
  /** Accessible name: what changes, and of which record. */
  label: string;
  onChange(value: string): Promise<void>;
}) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [busy, setBusy] = useState(false);
  const text = busy ? '更新中…' : '变更状态';
  // Without the current status the list may be empty, and then the button is disabled.
  const others = options.filter(option => option.value !== value);

  async function choose(next: string) {
    setAnchor(null);
    setBusy(true);
    try {
      await onChange(next);
    } finally {
      // This also runs when onChange rejects, so the button becomes usable again. The rejection is
      // not caught here; telling the user about it is up to onChange.
      setBusy(false);
    }
  }

  return (
    <>
      <Button
        variant="text"
        aria-label={`${text}，${label}`}
        aria-haspopup="menu"
        aria-expanded={anchor !== null}
        disabled={busy || others.length === 0}
        onClick={event => setAnchor(event.currentTarget)}
        sx={{
          minWidth: 0,
          minHeight: 24,
          px: 0.75,
          py: 0,
          fontSize: 12,
          fontWeight: 500,
          '&.Mui-disabled': { backgroundColor: 'transparent' },
        }}
      >
        {text}
      </Button>
      <Menu open={anchor !== null} anchorEl={anchor} onClose={() => setAnchor(null)} slotProps={{ list: { 'aria-label': label } }}>
        {others.map(option => (
          <MenuItem key={option.value} onClick={() => void choose(option.value)}>
            {option.label}
          </MenuItem>
        ))}
      </Menu>
    </>
  );
}
