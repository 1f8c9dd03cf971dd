/*
 * Binds the compliance application to its display name and the given session.
 */
import type { EnterpriseSession } from '../api';
import { LegalComplianceApp } from './LegalComplianceApp';

export default ({ session }: { session: EnterpriseSession }) => <LegalComplianceApp appName="法务合规" session={session} />;
