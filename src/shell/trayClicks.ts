interface ClickedIcon {
  on(event: 'click' | 'double-click' | 'right-click', listener: () => void): unknown;
}

const rightClickMs = 300;
const leftClickMs = 80;

/** A left click opens the desktop and a right click the popover, although systems report some clicks as both. */
export function followTrayClicks(icon: ClickedIcon, { openDesktop, openPopover }: { openDesktop(): void; openPopover(): void }) {
  let pendingLeftClick: NodeJS.Timeout | undefined;
  let lastRightClickAt = 0;
  const isRightClick = () => Date.now() - lastRightClickAt < rightClickMs;

  icon.on('click', () => {
    if (isRightClick()) return;
    clearTimeout(pendingLeftClick);
    pendingLeftClick = setTimeout(() => {
      if (!isRightClick()) openDesktop();
    }, leftClickMs);
  });
  icon.on('double-click', () => {
    clearTimeout(pendingLeftClick);
    openDesktop();
  });
  icon.on('right-click', () => {
    lastRightClickAt = Date.now();
    clearTimeout(pendingLeftClick);
    openPopover();
  });
}
