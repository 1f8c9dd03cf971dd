/*
 * Shows the applications that match the search, grouped by category, and asks for further pages as
 * the user scrolls. The list and its paging state come from `applications`; nothing is stored
 * here. An empty list and a search without matches get different messages.
 */
import { type ReactNode, useRef } from 'react';
import type { AiApplication } from '../../../../common/api/apps';
import { ApplicationsIcon, Box, EmptyState, LoadMoreSentinel, SearchIcon, useAppUnreadNotices } from '../../kit';
import { AppCategorySection } from './AppCards';
import { groupApplicationsByCategory, searchApplications } from './applicationList';
import type { Applications } from './useApplicationList';

interface HomeViewProps {
  applications: Applications;
  search: string;
  canCreateProject: boolean;
  /** The marketplace button, when the member may use it. */
  discoverButton: ReactNode;
  onOpen(application: AiApplication): void;
}

/** All applications by category. While it is hidden, no further page is loaded. */
export function HomeView({ applications, search, canCreateProject, discoverButton, onOpen }: HomeViewProps) {
  const { visible, hasMore, more, loadMore } = applications;
  // This box scrolls, not the window, so the sentinel must measure against it. Its margin of 240
  // lets loading start before the end is reached.
  const scroller = useRef<HTMLDivElement>(null);
  const unreadCounts = useAppUnreadNotices();
  // The search runs before the grouping, so a category without a match has no section. It looks
  // through `visible` only, and the sentinel stays in place even when nothing matches.
  const groups = groupApplicationsByCategory(searchApplications(visible, search));
  return (
    <Box ref={scroller} sx={{ height: '100%', overflowY: 'auto', px: 3, pt: 2 }}>
      {visible.length === 0 && (
        <EmptyState
          icon={<ApplicationsIcon />}
          title="当前没有可使用的 AI 应用"
          description={canCreateProject ? '你可以创建我的应用，或联系团队管理员添加应用' : '请联系团队管理员开启应用'}
          action={discoverButton}
        />
      )}
      {visible.length > 0 && groups.length === 0 && (
        <EmptyState icon={<SearchIcon />} title="没有找到匹配的应用" description="换一个关键词试试" />
      )}
      {groups.map(({ key, name, applications }) => (
        <AppCategorySection key={key} name={name} applications={applications} unreadCounts={unreadCounts} onOpen={onOpen} />
      ))}
      <LoadMoreSentinel
        hasMore={hasMore}
        loading={more === 'loading'}
        failed={more === 'failed'}
        onLoad={loadMore}
        label="正在加载更多应用"
        root={scroller}
        margin={240}
      />
    </Box>
  );
}
