/*
 * Checks how `toAddress` sorts input: hosts and web addresses are opened, other words are
 * searched, and empty text or a refused scheme leads home.
 */
import { expect, test } from 'vitest';
import { toAddress } from './address';

const home = 'file:///app/home/index.html';
const search = 'https://search.example/?q=';

// `erp.example:8080` counts as a host because of its port, not as a scheme. `10.0.0.2.example.com`
// only begins like an IP address, so it gets https.
test.each([
  ['', home],
  [undefined, home],
  ['example.com', 'https://example.com/'],
  ['localhost:3000/a', 'http://localhost:3000/a'],
  ['192.168.1.8:8080', 'http://192.168.1.8:8080/'],
  ['10.0.0.2/oa?a=1', 'http://10.0.0.2/oa?a=1'],
  ['[::1]:3000', 'http://[::1]:3000/'],
  ['erp.example:8080', 'https://erp.example:8080/'],
  ['10.0.0.2.example.com', 'https://10.0.0.2.example.com/'],
  ['http://localhost:3000', 'http://localhost:3000/'],
  ['HTTPS://例子.cn/路径?q=a b', 'https://xn--fsqu00a.cn/%E8%B7%AF%E5%BE%84?q=a%20b'],
  ['今天的 天气', `${search}${encodeURIComponent('今天的 天气')}`],
  ['天气', `${search}${encodeURIComponent('天气')}`],
  [`${home}?search=x`, `${home}?search=x`],
  ['about:blank', 'about:blank'],
  ['file:///etc/passwd', home],
  ['javascript:alert(1)', home],
  ['qiwu-cache://x', home],
  ['http://', home],
])('%s leads to %s', (input, address) => {
  expect(toAddress(input, { home, search })).toBe(address);
});
