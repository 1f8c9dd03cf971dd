import { useState } from 'react';
import { useAppRoot, usePlaceRequest } from '../../host/root';
import { Box, isDesktop } from '../../kit';
import { CenterPage } from '../../shared/center/CenterPage';
import { showFeedback } from './feedback/FeedbackEntry';
import { settingsPages } from './settingsPages';

/** All pages share one width, so that their edges don't move when the user changes the page. */
const pageWidth = 960;

/** The settings that this member may see; a change of role or access takes effect at once. */
export default function SettingsCenterPage() {
  const root = useAppRoot();
  const [chosen, choose] = useState<string>();
  const [updateRequest, setUpdateRequest] = useState(0);
  usePlaceRequest('settings', ({ page, checkUpdate, feedback, version }) => {
    if (page || checkUpdate) choose(page ?? 'about');
    if (feedback) showFeedback(feedback);
    if (checkUpdate) setUpdateRequest(version);
  });
  const pages = settingsPages.filter(({ isVisibleTo }) => isVisibleTo?.({ ...root, desktop: isDesktop }) ?? true);
  const { value, Page } = pages.find(page => page.value === chosen) ?? pages[0];
  const onChange = (next: string) => {
    choose(next);
    setUpdateRequest(0);
  };
  return (
    <CenterPage
      data-settings-page=""
      title="设置"
      description="管理企业、桌面端与个人使用偏好"
      nav={{ label: '设置分类', items: pages, value, onChange }}
    >
      <Box sx={{ maxWidth: pageWidth }}>
        <Page autoCheckUpdateRequest={updateRequest} />
      </Box>
    </CenterPage>
  );
}
