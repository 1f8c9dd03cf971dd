export { ContactsPage as default } from './contacts/ContactsPage';
