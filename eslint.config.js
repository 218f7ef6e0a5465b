/*
 * Sets the lint rules for the project, among them which folder under src may import from which.
 * `above` and `forbid` turn the order in `layers` into one import rule per folder, and these are
 * added to the recommended rules for TypeScript and Vue.
 */
import vue from 'eslint-plugin-vue'
import tseslint from 'typescript-eslint'

// Imports point one way: a folder may use those that stand before it.
const layers = ['platform', 'core', 'static', 'data', 'models', 'logic', 'pages', 'app']
/**
 * For `models` this gives `logic`, `pages` and `app`.
 */
const above = (layer) => layers.slice(layers.indexOf(layer) + 1)
/**
 * Catches both ways to reach another folder, such as `@/logic/` and `../../logic/`. Paths that
 * begin with `./` don't match.
 */
const forbid = (folder, targets) => ({
  files: [`src/${folder}/**/*.{ts,vue}`],
  rules: {
    'no-restricted-imports': ['error', {
      patterns: [{ regex: `^(@|(\\.\\./)*\\.\\.)/(${targets.join('|')})/`, message: `src/${folder} is used by these; let them register what it must call.` }],
    }],
  },
})

/**
 * `ui` stands outside the row: the folders from `platform` to `models` may not import it, `logic`
 * and `pages` may. `app` is left out, as nothing stands above it.
 */
export default tseslint.config(
  { ignores: ['dist*/', 'node_modules/', 'public/', 'practice/data/', '.tmp/'] },
  ...tseslint.configs.recommended,
  ...vue.configs['flat/essential'],
  {
    files: ['**/*.{ts,vue}'],
    languageOptions: { parserOptions: { parser: tseslint.parser, projectService: true, tsconfigRootDir: import.meta.dirname, extraFileExtensions: ['.vue'] } },
    rules: {
      '@typescript-eslint/no-explicit-any': 'error',
      '@typescript-eslint/no-floating-promises': 'error',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_' }],
      '@typescript-eslint/no-shadow': ['error', { builtinGlobals: false }],
      'vue/multi-word-component-names': 'off',
      'vue/no-mutating-props': ['error', { shallowOnly: true }],
    },
  },
  ...layers.filter((layer) => layer !== 'app').map((layer) => forbid(layer, above(layer).concat(['platform', 'core', 'static'].includes(layer) ? ['ui'] : layer === 'data' || layer === 'models' ? ['ui'] : []))),
  forbid('ui', ['data', 'models', 'logic', 'pages', 'app']),
)
