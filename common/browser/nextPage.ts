const nextPageName = /^(下一?页|后一页|(go to )?next( page)?)?\s*[›»>→]*$/i;
const nextPageClass = /pag\S*next|btn-next/i;

/** What a control says, without the characters of icon fonts. */
export const withoutIcons = (text: string) => text.replace(/[\uE000-\uF8FF]/g, '').trim();

/** Whether a control goes to a list's next page. Component libraries often give it only an icon: then, and only then, its classes tell. */
export function isNextPageControl(text: string, classes: string): boolean {
  const name = withoutIcons(text);
  return (name ? nextPageName : nextPageClass).test(name || classes);
}
