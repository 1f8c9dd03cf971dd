/*
 * Connects the library page to the app's root state; the extension is on only if the member
 * profile is enabled and has at least one field.
 */
import { useAppRoot } from '../../host/root';
import { KnowledgeLibraryPage } from './KnowledgeLibraryPage';

export default function LibrarySection() {
  const { session, personal, admin } = useAppRoot();
  const profile = session.scenario?.memberProfile;
  return (
    <KnowledgeLibraryPage
      personal={personal}
      canManage={admin}
      extensionEnabled={Boolean(profile?.enabled && profile.fields?.length)}
      extensionLabel={profile?.ownerMenuTitle || profile?.title || '拓展资料'}
      guideStorageScope={session.user.id}
    />
  );
}
