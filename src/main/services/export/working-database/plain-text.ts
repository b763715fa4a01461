/** What JavaScript takes for blanks, beyond those of ASCII. */
const WIDE_BLANKS = "\u00A0\u1680\u2000-\u200A\u2028\u2029\u202F\u205F\u3000\uFEFF";

/**
 * Whether a source block is mere text: without annotations, references, markers of blocks, blanks at its end and stored
 * files. What is quick to ask comes first: all blocks of an export are asked.
 */
export const IS_PLAIN_TEXT = `
  IFNULL(annotations_blocks, '') IN ('', '[]') AND IFNULL(annotations_marks, '') IN ('', '[]')
  AND (IFNULL(annotations_text, '') = '' OR annotations_text = content)
  AND content NOT LIKE '%[[%' AND content NOT LIKE '%((%' AND content NOT LIKE '%\\uFFFC%'
  AND substr(content, -1) NOT BETWEEN char(9) AND ' '
  AND (octet_length(content) = length(content) OR (
    instr(content, '\uFFFC') = 0 AND instr(content, char(0)) = 0
    AND substr(content, -1) NOT GLOB '[${WIDE_BLANKS}]'
  ))
  AND (content NOT LIKE '%://%' OR instr(content, 'res://') = 0)
  AND (metadata IS NULL OR instr(metadata, 'res://') = 0)`;
