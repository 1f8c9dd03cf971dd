/*
 * Lays out a creation page: a fixed header with title, optional actions and the two tabs, above a
 * body that scrolls. It holds no state; the caller passes the current tab and changes it in
 * `onTab`.
 */
import type { ReactNode } from 'react';
import { Box, oneLine, Tab, Tabs, uiColors } from '../../../kit';
import { heading, panel, row } from './look';

export type CreationTab = 'compose' | 'records';

interface CreationAppFrameProps {
  title: string;
  /** False while a view outside the tabs is shown. */
  tab: CreationTab | false;
  onTab(tab: CreationTab): void;
  actions?: ReactNode;
  children: ReactNode;
}

export function CreationAppFrame({ title, tab, onTab, actions, children }: CreationAppFrameProps) {
  // The outer box hides its overflow and the body has `minHeight: 0`, so long content scrolls in
  // the body and the header stays in view.
  return (
    <Box data-application-workspace="" sx={{ ...panel, display: 'flex', flexDirection: 'column', height: '100%', overflow: 'hidden' }}>
      <Box sx={{ ...row, gap: 2, px: 2, minHeight: 52, flexShrink: 0, borderBottom: `1px solid ${uiColors.border}` }}>
        <Box component="h1" data-app-title="" sx={{ ...heading, ...oneLine, flex: 1 }}>
          {title}
        </Box>
        {actions}
        <Tabs value={tab} onChange={(_event, chosen) => onTab(chosen)}>
          <Tab value="compose" label="创作" />
          <Tab value="records" label="记录" />
        </Tabs>
      </Box>
      <Box sx={{ flex: 1, minHeight: 0, overflowY: 'auto' }}>{children}</Box>
    </Box>
  );
}
