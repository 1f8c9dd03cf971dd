/** A file to put into a page. */
export interface FileForPage {
  base64: string;
  name: string;
  type: string;
  /** Describes the target field; may be empty. */
  hint: string;
}
