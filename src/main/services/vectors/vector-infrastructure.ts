/** What others need of the vector store. */
export interface VectorInfrastructure {
  readonly provider: { disconnect(): Promise<void> };
  shutdown(): void | Promise<void>;
}
