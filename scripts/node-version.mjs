// Read before anything else, since an older Node fails on the imports of what follows with words that help nobody. An
// installed studio has a copy of it.
const [major, minor] = process.versions.node.split(".").map(Number);

if (!(major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19))) {
  console.error(
    `Plumora Engine needs Node.js 20.19, 22.12 or newer, and this is ${process.versions.node}. Get it from https://nodejs.org, then start again.`,
  );
  process.exit(1);
}
