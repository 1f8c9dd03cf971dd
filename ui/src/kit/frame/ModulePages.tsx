import Box from '@mui/material/Box';
import { memo, type ReactNode, Suspense, useState } from 'react';
import { useFreshDataWhenShown } from '../data/comingBack';
import { RegionalLoading } from '../layout';
import { canStayOpen, EditsPlace } from '../overlay/unsavedEdits';
import type { AppModule } from './AppFrame';
import { PageErrorBoundary } from './PageErrorBoundary';

interface ModulePagesProps {
  shown: AppModule;
  /** A view that is shown instead of the module's page. */
  view?: ReactNode;
  placeOf(key: string): string;
}

/** The page of the shown module. Modules with edits that can stay open remain mounted behind it. */
export function ModulePages({ shown, view, placeOf }: ModulePagesProps) {
  /** The shown module is the last one. */
  const [mounted, setMounted] = useState([shown.key]);
  const last = mounted.at(-1)!;
  if (last !== shown.key) {
    const left = canStayOpen(placeOf(last)) ? mounted : mounted.slice(0, -1);
    setMounted([...left.filter(key => key !== shown.key), shown.key]);
  }
  return mounted.map(key => {
    const hidden = key !== shown.key;
    return (
      <Kept key={key} hidden={hidden}>
        <EditsPlace name={placeOf(key)}>
          <Freezable frozen={hidden}>
            <PageErrorBoundary resetKey={view ? `${key} view` : key}>
              <Suspense fallback={<RegionalLoading minHeight="100%" />}>{view || <Page module={shown} />}</Suspense>
            </PageErrorBoundary>
          </Freezable>
        </EditsPlace>
      </Kept>
    );
  });
}

function Kept({ hidden, children }: { hidden: boolean; children: ReactNode }) {
  useFreshDataWhenShown(!hidden);
  return <Box sx={{ display: hidden ? 'none' : 'contents' }}>{children}</Box>;
}

/** While frozen, it keeps showing what it was given before. */
const Freezable = memo(
  ({ children }: { frozen: boolean; children: ReactNode }) => children,
  (_before, { frozen }) => frozen,
);

const Page = ({ module }: { module: AppModule }) => module.page();
