/** Names one shared service. Identity is the key: two tokens with equal descriptions are different. */
export class ServiceToken<Service = unknown> {
  /** Exists for the type checker only: it ties the token to what it resolves to. */
  declare readonly service: Service;
  readonly description: string;

  constructor(description: string) {
    this.description = description;
  }

  toString(): string {
    return `ServiceToken(${this.description})`;
  }
}
