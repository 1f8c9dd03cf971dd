// Runs in Chromium's developer tools and replaces the WebSocket through which they reach a page.
declare const settings: { binding: string };

const world = window as unknown as Record<string, (text: string) => void>;

class Socket {
  onopen?: () => void;
  onmessage?: (event: { data: string }) => void;
  onclose?: () => void;
  onerror?: () => void;

  constructor() {
    world.hearInspectedPage = data => this.onmessage?.({ data });
    setTimeout(() => this.onopen?.());
  }
  send(text: string) {
    world[settings.binding](text);
  }
  close() {}
}
Object.assign(window, { WebSocket: Socket });

export {};
