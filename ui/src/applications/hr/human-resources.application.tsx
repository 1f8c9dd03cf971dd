import { useState } from 'react';
import { PersonnelWorkspace, type PersonnelWorkspaceProps } from './PersonnelWorkspace';

/** Starts at the archive list, and keeps the route itself where the host does not. */
export default function HumanResources({
  session,
  route,
  onNavigate,
}: Pick<PersonnelWorkspaceProps, 'session'> & Partial<PersonnelWorkspaceProps>) {
  const [ownRoute, setOwnRoute] = useState('');
  return <PersonnelWorkspace session={session} route={(route ?? ownRoute) || 'personnel/records'} onNavigate={onNavigate ?? setOwnRoute} />;
}
