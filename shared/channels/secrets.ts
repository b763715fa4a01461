/** What happens to stored secrets, on the bus. These events name a secret and never hold it. */
export const SecretEventType = { STORED: "secret:stored", DELETED: "secret:deleted" } as const;

export type SecretEventType = (typeof SecretEventType)[keyof typeof SecretEventType];

export interface SecretEventData {
  readonly scope: string;
  readonly service: string;
  readonly type: string;
  /** Milliseconds since the epoch. */
  readonly timestamp: number;
  /** Whether a stored secret replaces an earlier one. */
  readonly isUpdate?: boolean;
}
