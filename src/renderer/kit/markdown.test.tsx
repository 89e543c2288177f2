/*
 * Renders Markdown texts to static HTML strings and holds each against a pattern, so the finished
 * markup is tested, not the tokens behind it.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { Markdown } from "./markdown.tsx";

/**
 * Only the outermost div goes, at the very start and end: the one around a table stays in the
 * result.
 */
const html = (text: string) => renderToStaticMarkup(<Markdown text={text} />).replace(/^<div[^>]*>|<\/div>$/g, "");

test.each([
  {
    text: "# One\n\n- **a**\n- [x] b",
    html: /^<h1>One<\/h1><ul dir="auto"><li><strong>a<\/strong><\/li><li data-task="true"><input .*?b<\/li><\/ul>$/,
  },
  { text: "one\ntwo `three`", html: /^<p>one<br\/>two <code>three<\/code><\/p>$/ },
  { text: "|a|\n|-|\n|b|", html: /<th>a<\/th>.*<td>b<\/td>/ },
  { text: "[a](https://a.b/c)", html: /<a href="https:\/\/a.b\/c" target="_blank" rel="noreferrer">a<\/a>/ },
  // Nothing of these becomes a part of the page.
  {
    text: "<img src=x onerror=alert(1)>\n\na <b onclick=x>b</b>",
    html: /^&lt;img src=x onerror=alert\(1\)&gt;\s*<p>a &lt;b onclick=x&gt;b&lt;\/b&gt;<\/p>$/,
  },
  { text: "[a](javascript:alert(1)) ![b](data:text/html,x) <javascript:x>", html: /^<p>a b javascript:x<\/p>$/ },
  { text: "![b](https://a.b/c.png)", html: /^<p><a [^>]*>b<\/a><\/p>$/ },
  { text: ">".repeat(20_000), html: /^<p>(&gt;)+<\/p>$/ }, // more than can be read doesn't take the page along
])("$text", ({ text, html: expected }) => {
  // A pattern with both ^ and $ fails on any extra element; those for the table and the plain link
  // look at a part only.
  expect(html(text)).toMatch(expected);
});
