// Scripted actions for the in-page agent when no model is configured. The agent sends the request, its history and the page's elements as
// text and expects one action. The history starts anew on each page, so every decision is based on the page's content.

interface PageElement {
  /** Absent for text that can't be acted on. */
  index?: number;
  tag: string;
  /** The visible text; an element without text is identified by its attributes. */
  text: string;
  attributes: string;
}
interface PageView {
  request: string;
  history: string;
  title: string;
  elements: PageElement[];
}
interface PageStep {
  next_goal: string;
  action: Record<string, Record<string, unknown>>;
}

const done = (text: string, success = true): PageStep => ({ next_goal: '结束任务', action: { done: { text, success } } });
const click = ({ index, text }: PageElement, name = text): PageStep => ({
  next_goal: `点击“${name}”`,
  action: { click_element_by_index: { index } },
});

export function nextPageStep(prompt: string): PageStep {
  const view = readPrompt(prompt);
  const wishes = [...view.request.matchAll(/(?:在[「“"]([^」”"]+)[」”"].{0,4})?(点击|点|输入|填写)[「“"]([^」”"]+)[」”"]/g)];
  if (wishes.length > 0) return followWishes(view, wishes);
  if (/购物车|购买|买/.test(view.request)) return buyCheapest(view);
  const texts = view.elements.filter(({ index, text }) => index === undefined && text).map(({ text }) => text);
  return done(
    `页面“${view.title}”上写着：${texts.join(' ').slice(0, 300)}\n\n开发服务器没有接入模型，只会点击和输入“引号”里的内容，或把最便宜的商品放进购物车。`,
  );
}

function readPrompt(prompt: string): PageView {
  const section = (name: string) => new RegExp(`<${name}>([\\s\\S]*)</${name}>`).exec(prompt)?.[1].trim() ?? '';
  const state = section('browser_state');
  const elements: PageElement[] = [];
  const addTexts = (text: string) => {
    for (const line of text.split('\n')) if (line.trim()) elements.push({ tag: '', text: line.trim(), attributes: '' });
  };
  // Strips the page header and footer lines around the element list.
  const list = state
    .replace(/^[\s\S]*?(\[Start of page\]|pixels above[^\n]*)/, '')
    .replace(/(\[End of page\]|\.\.\. \d+ pixels below[^\n]*)$/, '');
  let end = 0;
  for (const found of list.matchAll(/\*?\[(\d+)\]<(\w+)([^>]*?)(?:>([\s\S]*?))? \/>/g)) {
    addTexts(list.slice(end, found.index));
    end = found.index + found[0].length;
    const [, index, tag, attributes, text = attributes] = found;
    elements.push({ index: Number(index), tag, text: text.trim(), attributes });
  }
  addTexts(list.slice(end));
  return {
    request: section('user_request'),
    history: section('agent_history'),
    title: /Current Page: \[([^\]]*)\]/.exec(state)?.[1] ?? '',
    elements,
  };
}

/** Clicks and types what the request quotes, in its order. */
function followWishes({ request, history, elements, title }: PageView, wishes: RegExpExecArray[]): PageStep {
  const goalOf = ([, , verb, text]: RegExpExecArray) => `${verb}“${text}”`;
  let next = 0;
  for (const [, goal] of history.matchAll(/^Next Goal: (.*)$/gm)) {
    const place = wishes.findIndex((wish, index) => index >= next && goalOf(wish) === goal);
    if (place >= 0) next = place + 1;
  }
  const left = wishes.slice(next);
  if (left.length === 0) return done(`已经完成：${firstLine(request)}`);
  for (const wish of isLaterPage(request) ? left : left.slice(0, 1)) {
    const [, field, verb, text] = wish;
    const types = verb === '输入' || verb === '填写';
    const target = elements.find(
      ({ index, tag, text: shown, attributes }) =>
        index !== undefined &&
        (types ? /input|textarea/i.test(tag) && attributes.includes(field ?? '') : (shown + attributes).includes(text)),
    );
    if (!target) continue;
    const { index } = target;
    return { next_goal: goalOf(wish), action: types ? { input_text: { index, text } } : { click_element_by_index: { index } } };
  }
  // Only a click can navigate. If the request's only click is its last action, a new page means that it was done.
  const isOnlyClick = wishes.findIndex(([, , verb]) => verb.startsWith('点')) === wishes.length - 1;
  if (isLaterPage(request) && isOnlyClick) return done(`已经完成：${firstLine(request)}。现在的页面是“${title}”。`);
  const [, field, verb, text] = left[0];
  return done(`页面上没有找到“${verb === '输入' || verb === '填写' ? (field ?? '输入框') : text}”。`, false);
}

const priceOf = (text: string) =>
  Number(/[¥￥$]\s*(\d+(?:\.\d+)?)/.exec(text)?.[1] ?? /(\d+(?:\.\d+)?)\s*元/.exec(text)?.[1] ?? Number.NaN);
const addsToBasket = /加入购物车|放入购物车|加购|add to (cart|basket)/i;
const confirmsBasket = /已加入|已放入|已在购物车|加入成功|added to/i;

/** Navigates by each page's content: the shop's list, the cheapest article, its button, the basket. */
function buyCheapest({ request, history, elements, title }: PageView): PageStep {
  const wasClicked = ({ text }: PageElement) => history.includes(`Next Goal: 点击“${text}”`);
  const priced = elements.flatMap((element, place) => (priceOf(element.text) >= 0 ? [{ place, price: priceOf(element.text) }] : []));
  const buttons = elements.filter(({ index, text }) => index !== undefined && addsToBasket.test(text));

  const isBasket = isLaterPage(request) && /购物车|cart|basket/i.test(title) && priced.length > 0 && buttons.length === 0;
  const confirmation = elements.find(({ text }) => confirmsBasket.test(text));
  if (isBasket) return done(`已经放进购物车。购物车里有：${priced.map(({ place }) => elements[place].text).join('、')}`);
  if (confirmation) return done(`已经放进购物车：${title}（${confirmation.text}）`);
  const clicked = buttons.find(wasClicked);
  if (clicked) return done(`点击了“${clicked.text}”，但页面没有显示商品已经在购物车里。`, false);
  if (priced.length > 0) {
    const cheapest = priced.reduce((best, one) => (one.price < best.price ? one : best));
    const target = articleAt(elements, cheapest.place);
    if (target && !wasClicked(target)) return click(target);
    return done(`最便宜的是 ${cheapest.price} 元，但页面上没有可以点击的商品。`, false);
  }
  const way = elements.find(
    element => element.index !== undefined && /商品|商店|商城|选购|shop|products/i.test(element.text) && !wasClicked(element),
  );
  return way ? click(way) : done(`页面“${title}”上没有找到商品和价格。`, false);
}

/** The element to click for the price at this index: its own element, the basket button after it, else the nearest link before it. */
function articleAt(elements: PageElement[], place: number): PageElement | undefined {
  const after = elements.slice(place + 1);
  const nextPrice = after.findIndex(({ text }) => priceOf(text) >= 0);
  const own = (nextPrice < 0 ? after : after.slice(0, nextPrice)).find(({ index, text }) => index !== undefined && addsToBasket.test(text));
  if (own) return own;
  return elements.slice(0, place + 1).findLast(({ index }) => index !== undefined);
}

const isLaterPage = (request: string) => request.includes('请从当前页面继续完成原任务');
const firstLine = (text: string) => text.split('\n')[0];
