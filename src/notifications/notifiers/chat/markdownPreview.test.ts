import assert from "node:assert/strict";
import { test } from "node:test";
import { stripMarkdownForPreview } from "./markdownPreview.ts";

test("turns Markdown into the text that a reader sees", () => {
  const cases: [markdown: string, preview: string][] = [
    ["", ""],
    ["See [the *plan*](https://a.example/x_(1)) today", "See the plan today"],
    ['[Notes](/n "a ) title") and [more](<b)c>)', "Notes and more"],
    ["\\[no link](x) [a\\]b](y)", "\\[no link](x) a]b"],
    ["[](empty) ![](gone.png)![alt](a.png)", "[](empty) alt"],
    ["[word] stays, [outer [inner](x)", "[word] stays, outer [inner"],
    ["[open](never closed [a](b)", "[open](never closed [a](b)"],
    [
      "<!-- hidden --><b>Bold</b> 1 < 2 <https://a.example> <me@a.example>",
      "Bold 1 < 2 https://a.example me@a.example",
    ],
    ["a<br>b <not closed", "ab <not closed"],
    ["```js\nrun()\n``` and `x * y`", "run() and x * y"],
    ["***all*** ___all___ **bold** __bold__ *it* _it_ ~~old~~", "all all bold bold it it old"],
    ["snake_case_name, 2 * 3 * 4 and __init__py", "snake_case_name, 2 * 3 * 4 and __init__py"],
    ["> quoted\n## Title\n- one\n* two\n12. three", "quoted Title one two three"],
    ["  many\n\n  lines\t", "many lines"],
  ];
  for (const [markdown, preview] of cases) assert.equal(stripMarkdownForPreview(markdown), preview);
});

test("does not hang on a text that is made to be slow", () => {
  const pieces = [
    "[](",
    "[a](",
    "[",
    "![](<",
    "<a",
    "<!--",
    "```",
    "*a ",
    "_a ",
    "**",
    "`",
    "\\",
    "> ",
    "<a@",
  ];
  for (const piece of pieces) {
    const text = piece.repeat(200_000 / piece.length);
    for (const hostile of [text, `${text}${")".repeat(60_000)}`]) stripMarkdownForPreview(hostile);
  }
});
