/*
 * Shows a row's commands in a menu opened by an icon button. The clicked element kept in `anchor`
 * is the only state: it both positions the menu and, by being non-null, means that it is open.
 */
import IconButton from '@mui/material/IconButton';
import Menu from '@mui/material/Menu';
import MenuItem from '@mui/material/MenuItem';
import Tooltip from '@mui/material/Tooltip';
import { useState } from 'react';
import { MoreIcon } from '../icons';
import { type Command, runCommand } from '../overlay/commands';

/** Actions behind one small button, for rows that have little room. */
export function OverflowMenuButton({
  label,
  title = '更多操作',
  name = `${label}的${title}`,
  disabled,
  actions,
}: {
  /**
   * Goes into the default accessible name: label A with the default title gives "A的更多操作".
   */
  label: string;
  title?: string;
  /** The button's whole accessible name. */
  name?: string;
  /**
   * Applies to the button and to each menu item, so a menu that is already open is blocked too.
   */
  disabled?: boolean;
  /**
   * Labels must differ among the visible actions, since they are the React keys.
   */
  actions: Command[];
}) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const offered = actions.filter(action => !action.hidden);
  // Without a visible action there is no button at all. This return has to stay below `useState`,
  // as hooks must run on every render.
  if (offered.length === 0) return null;
  const choose = (action: Command) => {
    setAnchor(null);
    void runCommand(action);
  };
  // The span gives the tooltip an element that still receives pointer events while the button is
  // disabled.
  return (
    <>
      <Tooltip title={title} disableInteractive>
        <span>
          <IconButton
            size="small"
            aria-label={name}
            aria-haspopup="menu"
            aria-expanded={anchor !== null}
            disabled={disabled}
            onClick={event => setAnchor(event.currentTarget)}
          >
            <MoreIcon fontSize="small" />
          </IconButton>
        </span>
      </Tooltip>
      <Menu
        open={anchor !== null}
        anchorEl={anchor}
        onClose={() => setAnchor(null)}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
        transformOrigin={{ vertical: 'top', horizontal: 'right' }}
      >
        {offered.map(action => (
          <MenuItem
            key={action.label}
            disabled={disabled || action.disabled}
            selected={action.checked}
            onClick={() => choose(action)}
            sx={{ color: action.danger ? 'error.main' : action.positive ? 'success.main' : undefined }}
          >
            {action.label}
          </MenuItem>
        ))}
      </Menu>
    </>
  );
}
