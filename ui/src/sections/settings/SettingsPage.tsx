import { useAppRoot } from '../../host/root';
import { Box } from '../../kit';
import { AboutSection } from './AboutSection';

export default function SettingsPage() {
  const { autoCheckUpdateRequest, settingsRequest } = useAppRoot();
  return (
    <Box sx={{ height: '100%', overflowY: 'auto', px: 3, pb: 4 }}>
      <Box sx={{ maxWidth: 720, mx: 'auto' }}>
        <AboutSection autoCheckUpdateRequest={settingsRequest === 'about' ? autoCheckUpdateRequest : 0} />
      </Box>
    </Box>
  );
}
