import { Lexer, type MarkedToken, type Token, Tokenizer, type Tokens } from "marked";
import { createElement, Fragment, memo, type ReactNode } from "react";
import { classes } from "./classes.ts";
import styles from "./markdown.module.css";

/**
 * Markdown as formatted text. It is built as elements, never as HTML, so nothing in a text can become part of the page:
 * HTML shows as it was typed, a picture as a link to it, and only what the studio would open becomes a link.
 */
export const Markdown = memo(function Markdown({ text }: { text: string }) {
  return (
    <div dir="auto" className={classes(styles.markdown, "selectable")}>
      {formatted(text)}
    </div>
  );
});

/**
 * The usual rules want a blank or a letter beside "**", which Japanese and Chinese don't have: **「鍵」**を would keep its
 * stars. Where everything between two pairs is plain, it is bold, whatever stands around it.
 */
class Emphasis extends Tokenizer {
  override emStrong(src: string, masked: string, before?: string): Tokens.Em | Tokens.Strong | undefined {
    // The same text with letters in place of all that isn't about emphasis: code, links, "\\*".
    const [found, stars = ""] = /^(\*\*?)(?![\s*])[^*]+(?<!\s)\1(?!\*)/.exec(masked.slice(-src.length)) ?? [];
    if (found === undefined) return super.emStrong(src, masked, before);
    const raw = src.slice(0, found.length);
    const text = raw.slice(stars.length, -stars.length);
    return { type: stars === "**" ? "strong" : "em", raw, text, tokens: this.lexer.inlineTokens(text) };
  }
}

/** How the studio reads Markdown, for whoever shows it in another way. */
export const tokensOf = (text: string): Token[] =>
  Lexer.lex(text, { gfm: true, breaks: true, tokenizer: new Emphasis() });

function formatted(text: string): ReactNode {
  try {
    return all(tokensOf(text));
  } catch {
    return <p>{text}</p>; // thousands of ">" in a row are more than the reader can follow
  }
}

function all(tokens: Token[] = []): ReactNode {
  return createElement(Fragment, null, ...tokens.map((token) => one(token as MarkedToken)));
}

function one(token: MarkedToken): ReactNode {
  switch (token.type) {
    case "heading":
      return createElement(`h${token.depth}`, null, all(token.tokens));
    case "paragraph":
      return <p>{all(token.tokens)}</p>;
    case "blockquote":
      return <blockquote dir="auto">{all(token.tokens)}</blockquote>;
    case "list":
      return token.ordered ? (
        <ol dir="auto" start={Number(token.start)}>
          {all(token.items)}
        </ol>
      ) : (
        <ul dir="auto">{all(token.items)}</ul>
      );
    case "list_item":
      return <li data-task={token.task || undefined}>{all(token.tokens)}</li>;
    case "checkbox":
      return <input type="checkbox" checked={token.checked} disabled />;
    case "code":
      return (
        <pre>
          <code>{token.text}</code>
        </pre>
      );
    case "table":
      return (
        <div dir="auto" className={styles.table}>
          <table>
            <thead>{row(token.header)}</thead>
            {createElement("tbody", null, ...token.rows.map(row))}
          </table>
        </div>
      );
    case "hr":
      return <hr />;
    case "br":
      return <br />;
    case "strong":
      return <strong>{all(token.tokens)}</strong>;
    case "em":
      return <em>{all(token.tokens)}</em>;
    case "del":
      return <del>{all(token.tokens)}</del>;
    case "codespan":
      return <code>{token.text}</code>;
    case "link":
      return link(token.href, all(token.tokens));
    case "image":
      return link(token.href, token.text || token.href);
    case "text":
      return token.tokens ? all(token.tokens) : named(token.text);
    case "escape":
    case "html":
      return token.text;
    case "space":
    case "def":
      return null;
  }
}

function row(cells: Tokens.TableCell[]): ReactNode {
  const drawn = cells.map((cell) =>
    createElement(cell.header ? "th" : "td", cell.align && { style: { textAlign: cell.align } }, all(cell.tokens)),
  );
  return createElement("tr", null, ...drawn);
}

function link(address: string, content: ReactNode): ReactNode {
  if (!address.startsWith("https://")) return content;
  return (
    <a href={named(address)} target="_blank" rel="noreferrer">
      {content}
    </a>
  );
}

/** Puts the characters in place of their names: "&copy;" and "&#169;" are "©". */
export function named(text: string): string {
  return text.replace(/&#?\w+;/g, (name) => {
    const reader = document.createElement("textarea"); // reads names, but no tags
    reader.innerHTML = name;
    return reader.value;
  });
}
