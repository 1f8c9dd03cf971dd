/** Hands content to the browser's download under a name. */
export function saveContentAsFile(content: Blob, name: string): void {
  const address = URL.createObjectURL(content);
  saveAddressAsFile(address, name);
  // The browser reads the address after the click has returned.
  setTimeout(() => URL.revokeObjectURL(address), 1000);
}

export function saveAddressAsFile(address: string, name: string): void {
  const link = document.createElement('a');
  link.href = address;
  link.download = name;
  document.body.append(link);
  link.click();
  link.remove();
}
