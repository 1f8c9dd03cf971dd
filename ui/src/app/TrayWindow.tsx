import { KitProviders } from '../kit';
import { TrayPopover } from './TrayPopover';

export function TrayWindow() {
  return (
    <KitProviders>
      <TrayPopover />
    </KitProviders>
  );
}
