export { LegalComplianceApp as default } from './LegalComplianceApp';
