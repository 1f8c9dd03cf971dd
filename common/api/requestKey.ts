/** A request that books, creates, sends, runs or charges, and must not do so twice. */
export interface KeyedRequest {
  /** Identifies the operation and the record that it is about. */
  subject: string;
  /** What is sent apart from the key. */
  content: object;
  /** Every server honours the key, so that sending the request again is safe. */
  honoured: boolean;
  /** Sends exactly this request, with its key, as often as it is called. */
  send(): Promise<unknown>;
}

/**
 * An idempotency key: requests with the same one run once, on servers that honour keys. A key that belongs to a save has its `guard`, which
 * decides whether a request is sent.
 */
export class RequestKey {
  constructor(
    private readonly text: string,
    readonly guard?: (request: KeyedRequest) => Promise<unknown>,
  ) {}

  /** For one of several requests of the same save. */
  part(name: string | number): RequestKey {
    return new RequestKey(`${this.text}-${name}`, this.guard);
  }

  /** For a request whose key has to be the same after a restart. */
  named(text: string): RequestKey {
    return new RequestKey(text, this.guard);
  }

  toString(): string {
    return this.text;
  }
}

/** The key of a booking whose figures were compared with the stored ones: only `useBooking` has one. */
export class BookingKey extends RequestKey {
  /** Keeps other keys from being accepted in its place. */
  private readonly checked = true;

  constructor(key: RequestKey) {
    super(String(key), key.guard);
  }
}
