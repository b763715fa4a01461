// From a question to its answer on the screen: how soon the model is asked, and how smoothly its words appear.
import "./answers.ts";
import "./conversation.ts";
