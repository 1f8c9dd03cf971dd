// The sample page signs in at the development server and shows one thing:
//   sample.html?sample=<name>   a sample of the kit, `samples/<name>.sample.tsx`
//   sample.html?app=<appKey>    a business application, `ui/src/<folder>/<appKey>.application.tsx`
// Without either it lists them all. Samples also open without a server.
import { createRoot } from 'react-dom/client';
import { KitProviders } from '..';
import { ApplicationPage } from './ApplicationPage';
import { SamplePage } from './SamplePage';
import { signIn } from './signIn';

const query = new URLSearchParams(location.search);
const app = query.get('app');
const session = await signIn(query.get('token') ?? undefined);

createRoot(document.getElementById('root')!).render(
  <KitProviders session={session}>
    {app ? <ApplicationPage appKey={app} session={session} /> : <SamplePage name={query.get('sample') ?? undefined} />}
  </KitProviders>,
);
