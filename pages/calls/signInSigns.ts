const phrases = ['请先登录', '登录已过期', '登录已失效', '重新登录', '扫码登录', '未登录'];

/** What surrounds a field for a password: sign-in pages differ in it from forms that have such a field too. */
function formAround({ form, ownerDocument }: HTMLInputElement): string {
  const controls = (form ?? ownerDocument).querySelectorAll<HTMLInputElement>('input, select, textarea, button:not([type="button"])');
  const shown = [...controls].filter(control => control.checkVisibility());
  return shown.map(one => (one.type === 'submit' ? one.value || one.textContent?.trim() : one.name || one.id || one.placeholder)).join(' ');
}

/** By what a page wants its visitor to sign in, if it does: its forms with a password, or its words. */
export default function signInSigns(): { forms: string[]; words: string[] } | null {
  const passwords = [...document.querySelectorAll<HTMLInputElement>('input[type=password]')].filter(field => field.checkVisibility());
  const text = (document.body?.innerText ?? '').slice(0, 2000);
  const words = phrases.filter(phrase => text.includes(phrase));
  return passwords.length + words.length > 0 ? { forms: passwords.map(formAround), words } : null;
}
