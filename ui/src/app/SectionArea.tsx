import { type ReactNode, useState } from 'react';
import type { DesktopNavItem } from '../api';
import { useAppRoot } from '../host/root';
import { findSection, type Section } from '../host/sections';
import { NavEntryView } from '../host/webViews/NavEntryView';
import { Box, EditsPlace, OverlayHome, PageErrorBoundary, RegionalLoading, useFreshDataWhenShown } from '../kit';
import { pageOf } from './sectionPages';

interface SectionAreaProps {
  /** The section that the user sees. */
  shown: string;
  customNavItems?: DesktopNavItem[];
  isOpen(section: Section): boolean;
}

/** Shows one section. Kept-alive sections stay mounted and hidden. */
export function SectionArea({ shown, customNavItems, isOpen }: SectionAreaProps) {
  /** The section that each container showed last. */
  const [kept, setKept] = useState<Record<string, string>>({});
  const section = findSection(shown);
  if (section?.keptAs && kept[section.keptAs] !== shown) setKept({ ...kept, [section.keptAs]: shown });

  return (
    <>
      {Object.entries(kept).map(([container, id]) => {
        const last = findSection(id)!;
        if (!isOpen(last)) return null;
        return (
          <Fill key={container} section={id} data-kept-alive-workspace={container} hidden={id !== shown}>
            <OverlayHome>
              <SectionPage section={last} shown={id === shown} />
            </OverlayHome>
          </Fill>
        );
      })}
      {!section?.keptAs && (
        <Fill key={shown} section={shown}>
          <EditsPlace name={shown}>
            {section ? <SectionPage section={section} shown /> : <CustomEntry section={shown} items={customNavItems} />}
          </EditsPlace>
        </Fill>
      )}
    </>
  );
}

interface FillProps {
  section: string;
  hidden?: boolean;
  children: ReactNode;
  'data-kept-alive-workspace'?: string;
}

/** A section that fails doesn't unmount the others, which hold what the user hasn't saved. */
function Fill({ section, hidden = false, children, ...markers }: FillProps) {
  const { open, directApplicationKey } = useAppRoot();
  useFreshDataWhenShown(!hidden);
  return (
    <Box {...markers} aria-hidden={hidden || undefined} sx={{ position: 'absolute', inset: 0, display: hidden ? 'none' : 'block' }}>
      <PageErrorBoundary
        resetKey={`${section}:${directApplicationKey}:${hidden}`}
        onRequestUpdate={() => open({ section: 'settings', page: 'about', checkUpdate: true })}
      >
        {children}
      </PageErrorBoundary>
    </Box>
  );
}

function SectionPage({ section, shown }: { section: Section; shown: boolean }) {
  const Page = pageOf(section);
  return <Page section={section.id} shown={shown} />;
}

function CustomEntry({ section, items }: { section: string; items?: DesktopNavItem[] }) {
  if (!items) return <RegionalLoading minHeight="100%" />;
  const item = items.find(({ id }) => section === `custom:${id}`);
  return item ? <NavEntryView item={item} /> : null;
}
