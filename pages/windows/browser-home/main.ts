// The browser's home page. It has no bridge: typed text navigates like a link.
import './styles.css';
import { toAddress } from '../../../common/browser/address';
import { element } from '../elements';

const home = location.href;
const search = new URLSearchParams(location.search).get('search') ?? '';

element('words').focus();
element('search').onsubmit = event => {
  event.preventDefault();
  const words = element<HTMLInputElement>('words').value;
  if (words.trim()) location.href = toAddress(words, { home, search });
};
