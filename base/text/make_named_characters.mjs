// Writes named_characters.inc, the names of HTML, from an npm package:
//   npm install --no-save character-entities@2
//   node base/text/make_named_characters.mjs > base/text/named_characters.inc
import {characterEntities} from 'character-entities';

const escaped = (text) => [...text].map((one) => {
    const code = one.codePointAt(0), hex = code.toString(16);
    if (code < 0x80) return JSON.stringify(one).slice(1, -1);
    return code < 0x10000 ? `\\u${hex.padStart(4, '0')}` : `\\U${hex.padStart(8, '0')}`;
}).join('');

console.log('// Made by make_named_characters.mjs: do not edit.\n');
console.log('constexpr NamedCharacter kNamedCharacters[] = {  // by name');
let line = '   ';
for (const name of Object.keys(characterEntities).sort()) {
    const entry = ` {"${name}", "${escaped(characterEntities[name])}"},`;
    if (line.length + entry.length > 110) {
        console.log(line);
        line = '   ';
    }
    line += entry;
}
console.log(`${line}\n};`);
