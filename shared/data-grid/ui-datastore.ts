export interface UiDatastore {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly description: string;
  readonly status: string;
  readonly createdTime: Date;
  readonly editedTime: Date;
  readonly datasourceId: number;
  readonly datasourceName: string;
  readonly sourceDomain: string | null;
  readonly sourceUri: string | null;
  /** What is shown of the notes on the datastore, by their keys. */
  readonly metadata: Readonly<Record<string, unknown>> | null;
  readonly blockCount: number;
}
