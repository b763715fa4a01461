/** Which bus events are stored, and under which type. */
export interface PersistableEventMapping {
  readonly channel: string;
  readonly domainType: string;
}

export interface PersistableEventRegistry {
  register(mappings: readonly PersistableEventMapping[], source?: string): void;
}
