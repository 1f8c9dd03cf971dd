/*
 * Puts together the tab strip, the toolbar, the area for the native page and the optional
 * bookmarks panel. Tabs and recordings are handed in by the parent, while bookmarks, the panel's
 * visibility and the id of the last new tab live here. User actions go to `browser`, and a failure
 * of the tabs replaces the whole view with a retry button.
 */
import { useState } from 'react';
import type { Recording } from '../../../../common/recording';
import { NativeArea } from '../../host/webViews/NativeArea';
import { Box, Button, confirm, EmptyState, GlobeIcon, NoticeAlert, uiColors } from '../../kit';
import { BookmarksPanel } from './BookmarksPanel';
import { type BrowserControls, command, useBookmarks, type useTabs } from './controls';
import { TabStrip } from './TabStrip';
import { Toolbar } from './Toolbar';
import type { useRecordings } from './useRecordings';

interface BrowserViewProps {
  browser: BrowserControls;
  shown: boolean;
  tabs: ReturnType<typeof useTabs>;
  recordings: ReturnType<typeof useRecordings>;
}

/** The built-in browser: its pages share one sign-in with all automation. */
export function BrowserView({ browser, shown, recordings, ...props }: BrowserViewProps) {
  const { tabs, activeId, zoomFactor, failure, retry } = props.tabs;
  const { bookmarks, folders, change } = useBookmarks(browser);
  const [bookmarksShown, setBookmarksShown] = useState(false);
  // Tells the toolbar which tab was opened from here. If `newTab` answers with id 4, tab 4 counts
  // as new while its url is empty, and no longer once it has one.
  const [newTabId, setNewTabId] = useState<number>();

  // Undefined when no tab has the active id. Then the bookmark button does nothing, and a bookmark
  // opens in a new tab.
  const tab = tabs.find(({ id }) => id === activeId);
  // Compares whole urls, so two addresses that differ only in their query are different bookmarks.
  const bookmarked = tab !== undefined && bookmarks.some(({ url }) => url === tab.url);
  const bookmark = () => {
    if (!tab) return;
    const { url, title, favicon } = tab;
    void change(bookmarked ? browser.removeBookmark(url) : browser.addBookmark({ url, title, favicon }));
  };
  async function openTab() {
    // Without a result the id is cleared, and no tab counts as new.
    setNewTabId((await command(browser.newTab()))?.id);
  }
  // Stopping comes first, because its answer carries the recording to be saved; without an answer
  // there is nothing to save.
  async function finishRecording() {
    const ended = await command(browser.recordStop(), '没能结束录制');
    if (ended) await recordings.save(ended.recording);
  }

  // Stands below all the hooks, so that they run in the same order whether or not there is a
  // failure.
  if (failure)
    return (
      <Box sx={{ display: 'grid', placeItems: 'center', flex: 1 }}>
        <EmptyState icon={<GlobeIcon />} title="浏览器暂时打不开" description={failure} action={<Button onClick={retry}>重试</Button>} />
      </Box>
    );
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', flex: 1, minWidth: 0, backgroundColor: uiColors.canvas }}>
      <TabStrip tabs={tabs} activeId={activeId} browser={browser} onNewTab={openTab} />
      <Toolbar
        tab={tab}
        isNewTab={tab?.url === '' && tab.id === newTabId}
        zoomFactor={zoomFactor}
        browser={browser}
        bookmarked={bookmarked}
        onBookmark={bookmark}
        bookmarksShown={bookmarksShown}
        onShowBookmarks={() => setBookmarksShown(!bookmarksShown)}
        recording={recordings.running}
        onFinishRecording={finishRecording}
      />
      {recordings.unsaved && <UnsavedRecording {...recordings} {...recordings.unsaved} />}
      <Box sx={{ display: 'flex', flex: 1, minHeight: 0 }}>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <NativeArea owner="browser" shown={shown} />
        </Box>
        {bookmarksShown && (
          <BookmarksPanel
            bookmarks={bookmarks}
            folders={folders}
            browser={browser}
            change={change}
            onOpen={url => command(tab ? browser.navigate(tab.id, url) : browser.newTab(url))}
          />
        )}
      </Box>
    </Box>
  );
}

/**
 * `recording` and `error` come from `recordings.unsaved`, the rest from `recordings` itself. The
 * unsaved part is spread last, so its values win.
 */
type UnsavedRecordingProps = Pick<ReturnType<typeof useRecordings>, 'saving' | 'save' | 'discard'> & {
  recording: Recording;
  error: string;
};

/**
 * Both buttons are disabled during a save, so it can't be started twice or discarded from here
 * meanwhile.
 */
function UnsavedRecording({ recording, error, saving, save, discard }: UnsavedRecordingProps) {
  return (
    <NoticeAlert
      severity="warning"
      sx={{ m: 1, alignItems: 'center' }}
      action={
        <>
          <Button
            color="inherit"
            disabled={saving}
            onClick={async () => {
              if (await confirm({ message: '放弃这次录制？录到的操作不会保存。', danger: true, confirmText: '放弃' })) discard();
            }}
          >
            放弃录制
          </Button>
          <Button disabled={saving} onClick={() => save(recording)}>
            {saving ? '保存中…' : '重新保存'}
          </Button>
        </>
      }
    >
      录制的 {recording.steps.length} 步还没有保存：{error}
    </NoticeAlert>
  );
}
