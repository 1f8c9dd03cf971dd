// What the ledger's pages have in common, whatever library draws them.

export const warehouses = ['一号仓', '二号仓', '三号仓'];
export const areas = [
  { value: '浙江', label: '浙江', children: ['杭州', '宁波'].map(name => ({ value: name, label: name })) },
  { value: '江苏', label: '江苏', children: ['南京', '苏州'].map(name => ({ value: name, label: name })) },
];
export const newOrder = () => ({
  customer: '',
  warehouse: '',
  area: [],
  date: '',
  quantity: 1,
  urgent: false,
  delivery: '自提',
  remark: '',
});
interface Order {
  area: string[];
  urgent: boolean;
}
export const toPayload = ({ area, urgent, ...order }: Order) => ({ ...order, area: area.join('/'), urgent: urgent ? '加急' : '普通' });

interface Reply {
  code: number;
  msg: string;
  // biome-ignore lint/suspicious/noExplicitAny: each operation has its own records
  data: any;
  count: number;
}

/** Sends requests as office systems do: a refusal comes with the status of a success, and an expired session leads to the sign-in page. */
export function createRequests(showError: (text: string) => void) {
  return async (operation: string, query: Record<string, string> = {}, payload?: object): Promise<Reply> => {
    const method = payload ? 'POST' : 'GET';
    const headers = { 'content-type': 'application/json' };
    const response = await fetch(`/api/${operation}?${new URLSearchParams(query)}`, { method, headers, body: JSON.stringify(payload) });
    const answer: Reply = await response.json();
    if (answer.code === 0) return answer;
    showError(answer.msg);
    if (answer.code === 401) setTimeout(() => location.assign('/sign-in'), 1000);
    throw new Error(answer.msg);
  };
}
