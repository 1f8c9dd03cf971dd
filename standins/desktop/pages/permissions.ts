// Runs in the page's main world if the application has a permission handler, and checks each permission request with the application first.
// Without a handler everything is allowed and this script is not injected.
declare const settings: { binding: string; answer: string };

type Details = { mediaTypes?: string[] };
const world = window as unknown as Record<string, (text: string) => void>;
/**
 * Taken and then deleted before the page's scripts run, so they don't find the function on window.
 */
const sendToMain = world[settings.binding];
delete world[settings.binding];

/**
 * Open requests by id. Answers may come in another order than the questions, and one with an
 * unknown id is ignored.
 */
const waiting = new Map<number, (allowed: boolean) => void>();
let lastId = 0;
document.addEventListener(settings.answer, event => {
  const [id, allowed] = (event as CustomEvent<[number, boolean]>).detail;
  waiting.get(id)?.(allowed);
  waiting.delete(id);
});
/**
 * Resolves to the application's decision. There is no time limit: until an answer comes, the
 * wrapped call stays pending.
 */
const ask = (permission: string, details: Details = {}, isCheck = false) =>
  new Promise<boolean>(resolve => {
    waiting.set(++lastId, resolve);
    sendToMain(JSON.stringify({ id: lastId, permission, details, isCheck }));
  });
const refused = () => new DOMException('Permission denied', 'NotAllowedError');

/** Wraps a promise-returning method with a permission request. */
function guard<Owner extends object>(
  owner: Owner | undefined,
  name: keyof Owner,
  permission: string,
  details?: (values: unknown[]) => Details,
) {
  // Some of these interfaces are missing in insecure contexts; then there is nothing to wrap.
  const original = owner?.[name];
  if (typeof original !== 'function') return;
  // The original runs only after consent, with the caller's own this and arguments. A refusal
  // rejects as the browser's own would, with NotAllowedError.
  const guarded = async function (this: unknown, ...values: unknown[]) {
    if (!(await ask(permission, details?.(values)))) throw refused();
    return Reflect.apply(original, this, values);
  };
  Object.defineProperty(owner, name, { value: guarded, configurable: true, writable: true });
}

// { video: true, audio: true } asks for ['video', 'audio']; a missing constraints object gives an
// empty list, and the original then reports the mistake itself.
guard(window.MediaDevices?.prototype, 'getUserMedia', 'media', ([constraints]) => {
  const { audio, video } = (constraints ?? {}) as MediaStreamConstraints;
  return { mediaTypes: [...(video ? ['video'] : []), ...(audio ? ['audio'] : [])] };
});
guard(window.MediaDevices?.prototype, 'getDisplayMedia', 'display-capture');
guard(window.Clipboard?.prototype, 'readText', 'clipboard-read');
guard(window.Clipboard?.prototype, 'read', 'clipboard-read');

// querying a permission's state uses the check handler, which shows no prompt
const { query } = Permissions.prototype;
// The browser's query goes first, so an unknown permission name still rejects as usual. Then the
// state on its status object is covered by the application's answer. A query for camera is asked
// as 'media' with ['video'].
Permissions.prototype.query = async function (this: Permissions, wanted) {
  const status = await Reflect.apply(query, this, [wanted]);
  const device = { camera: 'video', microphone: 'audio' }[wanted.name as string];
  const allowed = await ask(device ? 'media' : wanted.name, device ? { mediaTypes: [device] } : {}, true);
  return Object.defineProperty(status, 'state', { value: allowed ? 'granted' : 'denied' });
};

// These methods report through callbacks instead of a promise, so a refusal calls the failure
// callback, if given, with an object shaped like the browser's error.
for (const name of ['getCurrentPosition', 'watchPosition'] as const) {
  const original = Geolocation.prototype[name];
  Geolocation.prototype[name] = function (this: Geolocation, found, failed, options) {
    void ask('geolocation').then(allowed => {
      if (allowed) Reflect.apply(original, this, [found, failed, options]);
      else
        failed?.({
          code: 1,
          message: 'User denied Geolocation',
          PERMISSION_DENIED: 1,
          POSITION_UNAVAILABLE: 2,
          TIMEOUT: 3,
        } as GeolocationPositionError);
    });
    return 0;
  };
}
// The answer goes both to the older callback form and to the promise.
if ('Notification' in window)
  Notification.requestPermission = async done => {
    const answer = (await ask('notifications')) ? 'granted' : 'denied';
    done?.(answer);
    return answer;
  };

export {};
