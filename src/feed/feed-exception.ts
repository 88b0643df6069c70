/** A request to the feed service that brought nothing: "timeout", "http" with its status, "bad items" … */
export class FeedException extends Error {
  override readonly name = "FeedException";
  readonly kind: string;
  readonly status: number | null;

  constructor(kind: string, status: number | null = null) {
    super(`FeedException(${kind}${status === null ? "" : `, ${status}`})`);
    this.kind = kind;
    this.status = status;
  }
}
