/** What listeners get first; some of them say by it that the usual consequence shall not follow. */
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
