/** The types of values in a model file's description, under the numbers by which the file names them. */
export const GgufValueType = {
  UINT8: 0,
  INT8: 1,
  UINT16: 2,
  INT16: 3,
  UINT32: 4,
  INT32: 5,
  FLOAT32: 6,
  BOOL: 7,
  STRING: 8,
  ARRAY: 9,
  UINT64: 10,
  INT64: 11,
  FLOAT64: 12,
} as const;

export type GgufScalar = number | string | boolean;

interface FixedWidthType {
  readonly bytes: number;
  readonly decode: (bytes: Buffer) => number | boolean;
}

export const FIXED_WIDTH_TYPES: ReadonlyMap<number, FixedWidthType> = new Map([
  [GgufValueType.UINT8, { bytes: 1, decode: (bytes: Buffer) => bytes.readUInt8() }],
  [GgufValueType.INT8, { bytes: 1, decode: (bytes: Buffer) => bytes.readInt8() }],
  [GgufValueType.UINT16, { bytes: 2, decode: (bytes: Buffer) => bytes.readUInt16LE() }],
  [GgufValueType.INT16, { bytes: 2, decode: (bytes: Buffer) => bytes.readInt16LE() }],
  [GgufValueType.UINT32, { bytes: 4, decode: (bytes: Buffer) => bytes.readUInt32LE() }],
  [GgufValueType.INT32, { bytes: 4, decode: (bytes: Buffer) => bytes.readInt32LE() }],
  [GgufValueType.FLOAT32, { bytes: 4, decode: (bytes: Buffer) => bytes.readFloatLE() }],
  [GgufValueType.BOOL, { bytes: 1, decode: (bytes: Buffer) => bytes.readUInt8() !== 0 }],
  [GgufValueType.UINT64, { bytes: 8, decode: (bytes: Buffer) => Number(bytes.readBigUInt64LE()) }],
  [GgufValueType.INT64, { bytes: 8, decode: (bytes: Buffer) => Number(bytes.readBigInt64LE()) }],
  [GgufValueType.FLOAT64, { bytes: 8, decode: (bytes: Buffer) => bytes.readDoubleLE() }],
]);
