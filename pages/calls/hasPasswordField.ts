/** Whether the page shows a field for a password, as sign-in pages do. */
export default function hasPasswordField(): boolean {
  return [...document.querySelectorAll<HTMLInputElement>('input[type=password]')].some(field => field.checkVisibility());
}
