/*
 * Switches between creating pictures, browsing records and the details of one task. Both tab pages
 * stay mounted and are merely hidden, so a draft outlives a look at another page. The records page
 * is told to load again by a growing `refreshToken`, and the creation panel is emptied by a new
 * `key`.
 */
import { useState } from 'react';
import { Box, useOncePerRequest } from '../../kit';
import { CreationAppFrame, type CreationTab, DetailPage } from '../../shared/media/creation';
import { ImageCreationPanel } from './compose/ImageCreationPanel';
import { ImageTaskDetail } from './detail/ImageTaskDetail';
import { ImageRecordsPage } from './records/ImageRecordsPage';

interface ImageGenerationAppProps {
  appName?: string;
  isEnterpriseAdmin?: boolean;
  requestedTaskId?: string;
  taskRequestVersion?: number;
}

/** With a `taskId` that task's result is shown, and the back button returns to `tab`. */
interface View {
  tab: CreationTab;
  taskId?: string;
}

export function ImageGenerationApp({ appName, isEnterpriseAdmin = false, requestedTaskId, taskRequestVersion }: ImageGenerationAppProps) {
  // A task requested from outside has no tab of its own; going back from it leads to the records.
  const requested: View | undefined = requestedTaskId ? { tab: 'records', taskId: requestedTaskId } : undefined;
  const [{ tab, taskId }, setView] = useState<View>(requested ?? { tab: 'compose' });
  const [refreshToken, setRefreshToken] = useState(0);
  /** Counts the finished creations: each leaves an empty panel for the next one. */
  const [created, setCreated] = useState(0);
  // The version makes a repeated request for the same task a new one: `image-3:1` and `image-3:2`
  // differ. The assertion relies on the hook not calling back while the key is undefined.
  useOncePerRequest(requested && `${requestedTaskId}:${taskRequestVersion}`, () => setView(requested!));
  // False selects neither tab, which hides both pages behind the details.
  const shownTab = taskId ? false : tab;
  const openTask = (id: string) => setView({ tab, taskId: id });
  const refreshRecords = () => setRefreshToken(token => token + 1);

  // Also serves modifications made in the details, which must leave the draft in the creation
  // panel alone.
  function openCreated(id: string) {
    openTask(id);
    refreshRecords();
  }

  // The new key discards the panel's text, pictures and choices, which have now been used.
  function openGenerated(id: string) {
    openCreated(id);
    setCreated(count => count + 1);
  }

  // Leaving out `taskId` closes the details. The list may have gone out of date meanwhile, so it
  // is refreshed when it comes into view.
  function goBack() {
    setView({ tab });
    if (tab === 'records') refreshRecords();
  }

  return (
    <CreationAppFrame title={appName || 'AI 生图'} tab={shownTab} onTab={chosen => setView({ tab: chosen })}>
      <Box hidden={shownTab !== 'compose'} sx={{ height: '100%' }}>
        <ImageCreationPanel key={created} onGenerated={openGenerated} onFailed={refreshRecords} />
      </Box>
      <Box hidden={shownTab !== 'records'} sx={{ height: '100%' }}>
        <ImageRecordsPage
          shown={shownTab === 'records'}
          isEnterpriseAdmin={isEnterpriseAdmin}
          refreshToken={refreshToken}
          onOpenTask={openTask}
        />
      </Box>
      {taskId && (
        <DetailPage backLabel={tab === 'records' ? '返回记录' : '返回创作'} onBack={goBack}>
          <ImageTaskDetail key={taskId} taskId={taskId} onCreated={openCreated} onProgress={refreshRecords} />
        </DetailPage>
      )}
    </CreationAppFrame>
  );
}
