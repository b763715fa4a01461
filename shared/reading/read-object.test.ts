/*
 * Hands readObject the kinds of objects that assistants show and compares the whole text, so a
 * lost, added or reordered part fails.
 */
import { expect, it } from "vitest";
import { readObject } from "./read-object.ts";

// Ids, kinds, coordinates, addresses and false leave no text. The flour's amount, unit and name
// share a line because they form an object in a list. The letter is one too, but its body has line
// breaks, so the subject gets a line of its own.
it.each([
  {
    what: "a recipe",
    object: {
      title: "Rye bread",
      servings: 4,
      isQuick: false,
      ingredients: [
        { id: "0001", amount: 200, unit: "g", name: "flour" },
        { id: "0002", name: "salt" },
      ],
      image: "https://bread.example/1.png",
    },
    text: "Rye bread\n4\n200 g flour\nsalt",
  },
  {
    what: "a letter",
    object: { kind: "email", variants: [{ subject: "Rent", body: "Dear Ann,\n\nsee https://flat.example" }] },
    text: "Rent\nDear Ann,\n\nsee https://flat.example",
  },
  {
    what: "a question",
    object: { questions: [{ question: "Which size?", options: ["Small", "Large"] }] },
    text: "Which size? Small, Large",
  },
  {
    what: "a place",
    object: {
      days: [{ day: 1, stops: [{ name: "Forum", latitude: 41.9, longitude: 12.5, place_id: "x" }] }],
    },
    text: "1 Forum",
  },
  { what: "a formula", object: { math_block: { content: "y = wx" } }, text: "$$y = wx$$" },
  {
    what: "products",
    object: {
      list: [
        ["turn0product2", "Pan"],
        ["turn0product5", "Pot"],
      ],
    },
    text: "Pan\nPot",
  },
])("reads all texts and numbers of $what in their order", ({ object, text }) => {
  expect(readObject(object)).toBe(text);
});
