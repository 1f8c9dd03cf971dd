import { useState } from 'react';
import { usePlaceRequest } from '../../host/root';
import { Box } from '../../kit';
import { AboutSection } from './AboutSection';

export default function SettingsPage() {
  const [updateRequest, setUpdateRequest] = useState(0);
  usePlaceRequest('settings', ({ checkUpdate, version }) => checkUpdate && setUpdateRequest(version));
  return (
    <Box sx={{ height: '100%', overflowY: 'auto', px: 3, pb: 4 }}>
      <Box sx={{ maxWidth: 720, mx: 'auto' }}>
        <AboutSection autoCheckUpdateRequest={updateRequest} />
      </Box>
    </Box>
  );
}
