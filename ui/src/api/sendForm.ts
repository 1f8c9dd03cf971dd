/**
 * Posts a form. When a file was changed, moved or deleted after it was chosen, or is a folder that was dropped on the page, the browser
 * sends nothing and reports a network error: the user is told the real cause instead.
 */
export async function sendForm(address: string, request: RequestInit & { body: FormData }): Promise<Response> {
  try {
    return await fetch(address, request);
  } catch (error) {
    throw (await unreadableFileIn(request.body)) ?? error;
  }
}

/** The error to report if a file of the form can no longer be read. */
export async function unreadableFileIn(form: FormData): Promise<Error | undefined> {
  for (const file of form.values()) {
    if (!(file instanceof File)) continue;
    const reader = file.stream().getReader();
    try {
      await reader.read();
      await reader.cancel();
    } catch {
      return new Error(`无法读取“${file.name}”：它可能是文件夹，或者选择后有改动、被移走。请重新选择文件`);
    }
  }
}
