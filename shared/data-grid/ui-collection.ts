export interface UiCollection {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly intent: string | null;
  readonly status: string;
  readonly createdTime: Date;
  readonly editedTime: Date;
  /** The items that the collection still has. */
  readonly itemCount: number;
  /** The datastores from which these items come. */
  readonly distinctSourceCount: number;
}
