export interface MemorySnapshot {
  readonly id: string;
  readonly agentId: string;
  readonly name: string;
  /** Milliseconds since the epoch. */
  readonly createdAt: number;
  readonly threadCount: number;
  readonly messageCount: number;
  readonly sizeBytes: number;
}
