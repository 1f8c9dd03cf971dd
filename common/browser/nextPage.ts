const nextPageName = /^(下一?页|后一页|(go to )?next( page)?)?\s*[›»>→]*$/i;
const nextPageClass = /pag\S*next|btn-next/i;

/** Whether a control goes to a list's next page. Component libraries often give it only an icon: then, and only then, its classes tell. */
export const isNextPageControl = (name: string, classes: string) => (name ? nextPageName : nextPageClass).test(name || classes);
