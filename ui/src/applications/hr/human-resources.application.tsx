import { useState } from 'react';
import { PersonnelWorkspace, type PersonnelWorkspaceProps } from './PersonnelWorkspace';

/** Keeps the route itself where the host does not. */
export default function HumanResources({
  session,
  route,
  onNavigate,
}: Pick<PersonnelWorkspaceProps, 'session'> & Partial<PersonnelWorkspaceProps>) {
  const [ownRoute, setOwnRoute] = useState('personnel/records');
  return <PersonnelWorkspace session={session} route={route ?? ownRoute} onNavigate={onNavigate ?? setOwnRoute} />;
}
