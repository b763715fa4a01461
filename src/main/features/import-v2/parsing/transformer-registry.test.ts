/*
 * Checks the registry's rules for order, duplicates and nodes that nothing accepts. The registry
 * is one shared list for the module, so each test starts by clearing it and registering the same
 * three classes in a fixed order. Two of these accept paragraphs, which lets the tests see which
 * one wins.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { blockAnnotation } from "./define-annotation.ts";
import { TransformerRegistry } from "./transformer-registry.ts";
import { Date_Mark } from "./transformers/markdown/date-mark.ts";
import { Paragraph_Block } from "./transformers/markdown/text-blocks.ts";

class LaterParagraph_Block extends blockAnnotation({ type: "later", accepts: "paragraph" }) {}
/**
 * Accepts whatever it is asked about and never gives an annotation. A test that registers it last
 * leaves it the nodes that the three classes refuse.
 */
const Container = {
  type: "container",
  vendorPrefix: "kestrune",
  canTransform: () => true,
  fromASTNode: () => null,
};

describe("TransformerRegistry", () => {
  beforeEach(() => {
    // Without this, Container from one test would stay registered and accept the nodes of the
    // next.
    TransformerRegistry.clear();
    TransformerRegistry.registerAll([Paragraph_Block, LaterParagraph_Block, Date_Mark]);
  });

  it("keeps each class once, at its first place", () => {
    TransformerRegistry.register(Paragraph_Block);
    // This pushes onto a copy, so the count stays at three.
    TransformerRegistry.getRegistered().push(Paragraph_Block);
    expect(TransformerRegistry.getRegistered()).toEqual([Paragraph_Block, LaterParagraph_Block, Date_Mark]);
    expect(TransformerRegistry.count()).toBe(3);
  });

  it("lets the first class that accepts a node transform it", () => {
    expect(TransformerRegistry.transform({ type: "paragraph" }, 2, 5)).toEqual({
      type: "-kestrune-paragraph",
      start: 2,
      end: 5,
      attributes: {},
    });
  });

  it("knows nothing of other nodes", () => {
    const text = { type: "text" };
    expect(TransformerRegistry.canTransform(text)).toBe(false);
    expect(TransformerRegistry.transform(text, 0, 1)).toBeNull();
    expect(TransformerRegistry.isCustomNode(text)).toBe(false);
    expect(TransformerRegistry.extractCustomNodeForUI(text)).toBeNull();
  });

  it("has classes that accept nodes and give no annotation", () => {
    TransformerRegistry.register(Container);
    expect(TransformerRegistry.canTransform({ type: "claudeRoot" })).toBe(true);
    // Null alone therefore doesn't tell whether a node is unknown; canTransform does.
    expect(TransformerRegistry.transform({ type: "claudeRoot" }, 0, 1)).toBeNull();
  });

  it("tells nodes of some platforms from common ones", () => {
    const date = { type: "date", dateString: "2024-01-02", position: { start: 1 } };
    expect(TransformerRegistry.isCustomNode(date)).toBe(true);
    expect(TransformerRegistry.extractCustomNodeForUI(date)).toMatchObject({
      type: "date",
      value: "2024-01-02",
      position: { start: 1 },
    });
    expect(TransformerRegistry.isCustomNode({ type: "paragraph" })).toBe(false);
    expect(TransformerRegistry.extractCustomNodeForUI({ type: "paragraph" })).toBeNull();
  });
});
