/*
 * Serves two linked pages of a small shop back office: a paged order table and a form for listing
 * a product. Each response is built from the constants and the query alone, so requests share no
 * changing state and can come in any order. Both handlers pass their content to one function that
 * adds the title, styles and navigation.
 */
import { html, Reply, type ServerKit } from '../../kit';

export const demoShopPath = '/demo-shop';

const rowsPerPage = 4;
const orders = [
  ['杭州云栖酒店', 3860],
  ['上海南岸茶室', 920],
  ['苏州拾光书店', 1480],
  ['宁波海曙商贸', 560],
  ['绍兴兰亭会馆', 2750],
  ['南京梧桐咖啡', 430],
  ['无锡太湖礼品', 5120],
  ['嘉兴南湖茶行', 780],
].map(([customer, amount], index) => ({ number: `QL${1001 + index}`, customer, amount }));

/** A small site to teach and run web tasks on; the seeded skills work here. It keeps nothing. */
export function serveDemoShop(kit: ServerKit) {
  kit.on(`GET ${demoShopPath}/orders`, ({ query }) => {
    // Text such as 'abc' gives NaN and falls back to 1, and negative numbers are raised to 1. Page
    // 3 is past the end and shows an empty table.
    const page = Math.max(1, Number(query.get('page')) || 1);
    const rows = orders
      .slice((page - 1) * rowsPerPage, page * rowsPerPage)
      .map(
        ({ number, customer, amount }) =>
          html`<tr><td>${number}</td><td>${customer}</td><td>${amount}</td><td><button onclick="this.replaceWith('已复核')">复核</button></td></tr>`,
      );
    // With eight orders, page 1 gets the link (4 < 8) and page 2 doesn't (8 < 8 is false).
    const next = page * rowsPerPage < orders.length && html`<p><a href="?page=${page + 1}">下一页</a></p>`;
    return shopPage(
      '批发订单',
      html`<table><thead><tr><th>订单号<th>客户<th>金额（元）<th>操作</thead><tbody>${rows}</tbody></table>${next}`,
    );
  });

  kit.on(`GET ${demoShopPath}/products`, ({ query }) => {
    const name = query.get('name');
    const isValid = Number(query.get('price')) > 0;
    // name is null until the form has been sent, so the first visit shows no notice.
    const notice = name !== null && html`<p role="status">${isValid ? `商品“${name}”已上架` : '售价必须大于 0'}</p>`;
    // Without an action or method, the browser sends the fields as a query to this same address,
    // so one handler shows both form and result.
    const form = html`<form><input name="name" placeholder="商品名称"> <input name="price" placeholder="售价"> <button>上架</button></form>`;
    return shopPage('上架商品', html`${form}${notice}`);
  });
}

function shopPage(title: string, content: unknown): Reply {
  // The links are relative, so both pages must stay directly under demoShopPath.
  const page = html`<!doctype html><html lang="zh-CN"><title>${title} · 青岚商家后台</title>
<style>body{font:14px sans-serif;margin:32px}nav a{margin-right:16px}td,th{padding:10px 24px;border-bottom:1px solid #ddd;text-align:left}input,button{padding:6px 12px}</style>
<nav><a href="orders">批发订单</a><a href="products">上架商品</a></nav><h1>${title}</h1>${content}`;
  return new Reply(String(page), { headers: { 'content-type': 'text/html; charset=utf-8' } });
}
