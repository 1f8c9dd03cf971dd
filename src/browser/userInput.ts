/** Whether an input event of a page is a key that goes down; the runtime reports it under either name. */
export const isKeyDown = (type: string) => type === 'rawKeyDown' || type === 'keyDown';

/** The same for a key or a mouse button. */
export const isPress = (type: string) => type === 'mouseDown' || isKeyDown(type);
