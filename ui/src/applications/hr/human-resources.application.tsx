import { useState } from 'react';
import { PersonnelWorkspace, type PersonnelWorkspaceProps } from './PersonnelWorkspace';

/** Starts at the archive list. Holds the route in local state when the host passes none. */
export default function HumanResources({
  session,
  route,
  onNavigate,
}: Pick<PersonnelWorkspaceProps, 'session'> & Partial<PersonnelWorkspaceProps>) {
  const [ownRoute, setOwnRoute] = useState('');
  return <PersonnelWorkspace session={session} route={(route ?? ownRoute) || 'personnel/records'} onNavigate={onNavigate ?? setOwnRoute} />;
}
