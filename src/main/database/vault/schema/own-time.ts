/**
 * For SQL: the time that stands beside a row of `block`. That is the start of its appointment, else when it was written,
 * else when its entry was. 0 where nothing tells.
 */
export const ownTime = (row: string): string => `coalesce(
  (SELECT start FROM block_entry WHERE block = ${row}._id),
  nullif(${row}.ctime, 0),
  (SELECT entry.ctime FROM block_entry JOIN block AS entry ON entry._id = block_entry.entry
    WHERE block_entry.block = ${row}._id),
  0)`;
