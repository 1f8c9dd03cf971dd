import { createRoot } from 'react-dom/client';
import { EmptyState, KitProviders } from './kit';

createRoot(document.getElementById('root')!).render(
  <KitProviders>
    <EmptyState title="栖梧AI" description="这个版本还没有主界面" />
  </KitProviders>,
);
