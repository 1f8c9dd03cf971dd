/** A file on its way into a page. */
export interface FileForPage {
  base64: string;
  name: string;
  type: string;
  /** What the wanted field is about; may be empty. */
  hint: string;
}
