/**
 * Builds elements from plain properties, styles and children for the rest of the desktop's code.
 */
type Child = Node | string | undefined | false;

/** Builds an element: `make('button', { className: 'plain', onclick }, '确定')`. */
export function make<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Partial<Omit<HTMLElementTagNameMap[Name], 'style'>> & { style?: Partial<CSSStyleDeclaration> } = {},
  ...children: Child[]
): HTMLElementTagNameMap[Name] {
  const element = document.createElement(name);
  // Assigned as a property, a style object would be turned into a string and lose its rules, so
  // its entries are copied one by one.
  const { style, ...rest } = properties;
  Object.assign(element, rest);
  Object.assign(element.style, style);
  // An empty string is kept; only undefined and false are dropped.
  element.append(...children.filter(child => child !== undefined && child !== false));
  return element;
}

export const px = (value: number) => `${value}px`;
