/*
 * Switches between a grid of the built-in applications and the one that is open. A click on a card
 * and a place request from the host both set the same state, and the back button clears it. The
 * open application is keyed by its `appKey`, so a request for another one mounts it afresh instead
 * of reusing the first one's state.
 */
import { useState } from 'react';
import { useAppRoot, usePlaceRequest } from '../../host/root';
import { ApplicationsIcon, BackIcon, Box, Button, ClickableCard, PageContainer, PageHeader } from '../../kit';
import { BuiltInApp, builtInAppMounts } from './builtInAppMounts';

/** The built-in applications as a list, and the one that was opened. */
export default function ApplicationsPage() {
  const { session } = useAppRoot();
  const [opened, open] = useState<string>();
  // An empty or missing `appKey` becomes undefined, so a request for the section alone returns to
  // the list.
  usePlaceRequest('apps', ({ appKey }) => open(appKey || undefined));

  if (opened !== undefined)
    return (
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1, height: '100%', p: 1 }}>
        <Button variant="text" color="inherit" startIcon={<BackIcon />} onClick={() => open(undefined)} sx={{ alignSelf: 'flex-start' }}>
          全部应用
        </Button>
        <Box sx={{ flex: 1, minHeight: 0 }}>
          <BuiltInApp key={opened} appKey={opened} session={session} />
        </Box>
      </Box>
    );
  return (
    <PageContainer>
      <PageHeader title="AI应用" />
      <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(220px, 1fr))', gap: 1.5 }}>
        {[...builtInAppMounts].map(([appKey, { appName }]) => (
          <ClickableCard
            key={appKey}
            onClick={() => open(appKey)}
            sx={{ display: 'flex', alignItems: 'center', gap: 1.5, fontWeight: 600 }}
          >
            <ApplicationsIcon color="primary" />
            {appName}
          </ClickableCard>
        ))}
      </Box>
    </PageContainer>
  );
}
