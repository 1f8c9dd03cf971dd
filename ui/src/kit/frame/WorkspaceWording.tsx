/*
 * Lets components name things to suit a personal account or a team: the provider chooses one of
 * two constant sets, and the hook returns the choice of the nearest provider.
 */
import { createContext, type ReactNode, useContext } from 'react';

/** Words that name things differently for a personal account and a team. */
interface WorkspaceWording {
  personal: boolean;
  accountContext: string;
  balanceTitle: string;
  libraryTitle: string;
  ownedLibraryTitle: string;
  applicationTitle: string;
}

const team: WorkspaceWording = {
  personal: false,
  accountContext: '当前团队',
  balanceTitle: '团队算力余额',
  libraryTitle: '团队资料库',
  ownedLibraryTitle: '团队自建',
  applicationTitle: '团队应用',
};
const personalWording: WorkspaceWording = {
  personal: true,
  accountContext: '当前账号',
  balanceTitle: '账户余额',
  libraryTitle: '资料库',
  ownedLibraryTitle: '我的资料',
  applicationTitle: 'AI 应用',
};

/**
 * Components outside a provider get the team's words. As both sets are constants, consumers
 * rerender only when `personal` changes.
 */
const Wording = createContext(team);

export function WorkspaceWordingProvider({ personal, children }: { personal: boolean; children: ReactNode }) {
  return <Wording.Provider value={personal ? personalWording : team}>{children}</Wording.Provider>;
}
export const useWorkspaceWording = (): WorkspaceWording => useContext(Wording);
