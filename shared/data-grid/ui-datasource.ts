/**
 * Describes a datasource row, whose times are `Date` objects, not numbers.
 */
export interface UiDatasource {
  readonly _id: number;
  readonly name: string;
  readonly createdTime: Date;
  readonly editedTime: Date;
}
