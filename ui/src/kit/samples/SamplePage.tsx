/*
 * Finds the sample modules at build time and shows one by name, or an index of links when no name
 * is given. A known name is loaded on demand behind a loading block, an unknown one gives an empty
 * state. The index also links the built-in applications.
 */
import { type ComponentType, lazy, Suspense, useMemo } from 'react';
import { builtInAppMounts } from '../../sections/apps/builtInAppMounts';
import { EmptyState, Link, LoadingBlock, PageContainer, PageHeader } from '..';

/** Every `<name>.sample.tsx` below this folder; its default export is the component to show. */
const modules = import.meta.glob<{ default: ComponentType }>('./**/*.sample.tsx');
/**
 * The glob yields loaders, not loaded modules. The path is cut to its base name:
 * './a/b.sample.tsx' becomes 'b'. For a repeated name the later entry wins.
 */
export const samples = Object.fromEntries(
  Object.entries(modules).map(([path, load]) => [path.replace(/^.*\//, '').replace(/\.sample\.tsx$/, ''), load]),
);

export function SamplePage({ name }: { name?: string }) {
  const load = name === undefined ? undefined : samples[name];
  // The memo keeps one component identity per loader. Calling lazy on each render would give React
  // a new type, which remounts and suspends the sample again.
  const Sample = useMemo(() => load && lazy(load), [load]);
  if (Sample)
    return (
      <Suspense fallback={<LoadingBlock />}>
        <Sample />
      </Suspense>
    );
  if (name !== undefined) return <EmptyState title={`没有名为“${name}”的样例`} />;
  return (
    <PageContainer>
      <PageHeader title="样例" description="每个样例展示一种组件的用法" />
      {Object.keys(samples).map(key => (
        <Link key={key} href={`?sample=${key}`} sx={{ py: 0.5 }}>
          {key}
        </Link>
      ))}
      {builtInAppMounts.size > 0 && <PageHeader level="section" title="应用" />}
      {[...builtInAppMounts.keys()].map(key => (
        <Link key={key} href={`?app=${key}`} sx={{ py: 0.5 }}>
          {key}
        </Link>
      ))}
    </PageContainer>
  );
}
