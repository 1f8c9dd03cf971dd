/** The first argument of listeners; some of them use it to prevent the default action. */
interface DesktopEvent {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

export function createEvent<Details extends object>(details?: Details): DesktopEvent & Details {
  let prevented = false;
  return Object.defineProperty({ ...details!, preventDefault: () => void (prevented = true) }, 'defaultPrevented', {
    get: () => prevented,
  }) as DesktopEvent & Details;
}
