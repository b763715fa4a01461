/** An outside service that takes a token from whoever speaks for the user. */
export interface TokenService {
  /** As the main part knows it. */
  readonly id: string;
  readonly name: string;
  /** Where the user gets the token. */
  readonly tokenPage: string;
}

export const TOKEN_SERVICES: readonly TokenService[] = [
  { id: "readwise", name: "Readwise", tokenPage: "https://readwise.io/access_token" },
];
