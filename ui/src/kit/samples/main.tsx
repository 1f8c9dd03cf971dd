// The sample page: `sample.html?sample=<name>` shows one sample, without a name all of them are listed.
import { createRoot } from 'react-dom/client';
import { KitProviders } from '..';
import { SamplePage } from './SamplePage';

const name = new URLSearchParams(location.search).get('sample') ?? undefined;

createRoot(document.getElementById('root')!).render(
  <KitProviders>
    <SamplePage name={name} />
  </KitProviders>,
);
