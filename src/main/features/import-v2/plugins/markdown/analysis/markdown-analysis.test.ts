/*
 * Runs small texts through the analysis and compares the counts each one is about, then merges
 * several analyses and checks totals, dates and statistics. The last test guards the time that the
 * patterns take on a very long run of line ends.
 */
import { expect, it } from "vitest";
import { MarkdownVariantDetector } from "../blocks/markdown-variant-detector.ts";
import { analyzeMarkdownFile } from "./analyze-markdown-file.ts";
import { mergeMarkdownAnalyses } from "./merge-markdown-analyses.ts";

/**
 * The size is the length of the text unless a test gives its own.
 */
const analyze = (text: string, info = {}) =>
  analyzeMarkdownFile(text, {
    relativePath: "a/b.md",
    filename: "b.md",
    fileSizeBytes: text.length,
    ...info,
  });

// Several texts pair what counts with a lookalike that doesn't: "_*_" is a break but "--" is not,
// "#not" stands outside a line of tags, and an address in angle brackets doesn't hide the heading
// below it as a tag would.
it.each([
  ["---\ntitle: A\n---\nBody text", { totalWords: 2, frontmatter: { propertyDistribution: { title: 1 } } }],
  ["---\nonly a sentence\n---", { frontmatter: { invalidFrontmatterCount: 1, filesWithFrontmatter: 0 } }],
  ["---\n---\n", { frontmatter: { filesWithFrontmatter: 1, distinctPropertyCount: 0 } }],
  [
    "---\nno end\n***",
    { frontmatter: { filesWithoutFrontmatter: 1 }, contentFeatures: { totalThematicBreaks: 0 } },
  ],
  [
    "# A\n####### b\n#c\n ## d\n```sh\n# e\n```\n<div>\n# f\n</div>\n\n## G\n$$\n# x = 1\n$$\n<https://a.org>\n### H",
    { contentStructure: { headingsByLevel: { 1: 1, 2: 1, 3: 1 } } },
  ],
  [
    "- ~~~md\n  ![a](a.png)\n~~~\n> ```\n> x\n![b](b.png)\n`![c](c.png)`\n<!--\n# d\n-->\n![e][f]\n\n[F]: f.png",
    { contentFeatures: { totalImages: 2, totalLinks: 0 }, contentStructure: { maxHeadingDepth: 0 } },
  ],
  ["- x\n\n    ![a](a.png)\n\nText:\n\n    ![b](b.png)\n", { contentFeatures: { totalImages: 1 } }],
  ["<pre>\n# a\n</pre>\nA <pre>\n# b", { contentStructure: { headingsByLevel: { 1: 1 } } }],
  [
    "```js x y\n```\n```\n```python",
    { contentFeatures: { totalCodeBlocks: 2, codeBlockLanguages: { js: 1, plaintext: 1 } } },
  ],
  ["a\n- - -\n***\n_*_\n--", { contentFeatures: { totalThematicBreaks: 3 } }],
  [
    "Tag(s): #work #2024 #c++\nTAGS : #constructor\n#not",
    {
      embeddedResources: {
        totalHashtags: 4,
        hashtagDistribution: { work: 1, 2024: 1, c: 1, constructor: 1 },
      },
    },
  ],
  [
    "![a](./x.png) <IMG alt='' SRC='./y.jpg'> [b](../z.pdf) [c](https://x.org/d.pdf) [[wiki]]",
    {
      contentFeatures: { totalImages: 2, totalLinks: 2 },
      embeddedResources: { localResourceExtensions: { png: 1, jpg: 1, pdf: 1 }, totalWikilinks: 1 },
    },
  ],
  ["", { dataQuality: { emptyFileCount: 1, whitespaceOnlyCount: 0, filesWithoutHeading: 0 } }],
  [
    "Text \uFFFD\n\nCreated at: 2021-05-06 07:08",
    {
      temporal: { earliestCreated: "2021-05-06T07:08:00.000Z", temporalSource: "content_footer" },
      dataQuality: { encodingIssueCount: 1, filesWithMetadataFooter: 1, filesWithoutHeading: 1 },
    },
  ],
])("counts what is in %j", (text, counts) => {
  // Compares the named fields alone; the rest of the analysis may be anything.
  expect(analyze(text)).toMatchObject(counts);
});

it("sums up files as if they were one source", () => {
  // Its words are "#" and "A", which with the three of the next text make 5.
  const one = analyze("---\ndate: 2023-01-01\n---\n# A", { fileSizeBytes: 10 });
  // Ten days after the first. This date comes from the file system, yet the merged source is that
  // of the first file.
  const other = analyze("a b c", { fileSizeBytes: 30, fsCreatedAt: "2023-01-11T00:00:00.000Z" });
  // Adds a missing date and a size of 0, which makes 10 the median of 10, 30 and 0.
  const undated = analyze("");
  expect(mergeMarkdownAnalyses([one, other, undated])).toMatchObject({
    totalFiles: 3,
    totalWords: 5,
    export: { sourceMode: "directory", totalFileSizeBytes: 40, fileCount: 3 },
    temporal: {
      dateSpanDays: 10,
      missingDateCount: 1,
      temporalSource: "frontmatter",
      filesByYear: { 2023: 2 },
    },
    fileStructure: { perFileSizeBytes: [10, 30, 0], fileSizeStats: { max: 30, median: 10 } },
    frontmatter: { propertyDistribution: { date: 1 }, distinctPropertyCount: 1 },
  });
  // The very same object comes back, not a copy.
  expect(mergeMarkdownAnalyses([one])).toBe(one);
  expect(() => mergeMarkdownAnalyses([])).toThrow("mergeMarkdownAnalyses: at least one analysis is required");
});

it("reads a text with endless line ends of an old Mac once", () => {
  // A pattern that starts over at each of the 300,000 line ends would take quadratic time.
  const text = `${"\r".repeat(300_000)}# A`;
  expect(analyze(text)).toMatchObject({ totalWords: 2, dataQuality: { filesWithoutHeading: 0 } });
  expect(MarkdownVariantDetector.detect(text)).toBe("commonmark");
});
