import { queryAll } from './paths';
import { isVisible } from './visibility';

const notice = ['toast', 'message', 'notice', 'notification', 'alert'].map(word => `[class*="${word}"]`).join(', ');
/** The messages that the page currently shows. Pages often keep other messages hidden in their markup. */
export const shownNotices = (page: Document) => queryAll(page, `${notice}, [role="alert"], [role="status"]`).filter(isVisible);
