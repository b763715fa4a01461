/** The checksum of the file that an entry stands for, as SQL over its metadata. */
export const checksumOf = (metadata: string): string =>
  `coalesce(${metadata} ->> '$.entity.properties.hash', ${metadata} ->> '$.processed_data.sha256')`;
