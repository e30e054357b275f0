import js from '@eslint/js';
import vue from 'eslint-plugin-vue';
import ts from 'typescript-eslint';

/** Imports that would turn the direction between folders round. */
const directions = [
  ['src/renderer/src/{lib,utils}', '/(ui|stores|components)(/|$)'],
  ['src/renderer/src/ui', '/(stores|components)(/|$)'],
  ['src/renderer/src/stores', '/(ui|components)(/|$)'],
  ['src/main/library', '/editor/(?!decode/)'],
].map(([folder, regex]) => ({
  files: [`${folder}/**`],
  rules: {
    'no-restricted-imports': [
      'error',
      { patterns: [{ regex, message: 'ARCHITECTURE.md tells which folder may use which.' }] },
    ],
  },
}));

export default ts.config(
  { ignores: ['out', 'native/build', 'dist', '.cache', 'resources'] },
  js.configs.recommended,
  ...ts.configs.recommended,
  ...vue.configs['flat/essential'],
  {
    files: ['**/*.ts', '**/*.vue'],
    languageOptions: {
      parserOptions: {
        parser: ts.parser,
        projectService: true,
        extraFileExtensions: ['.vue'],
        tsconfigRootDir: import.meta.dirname,
      },
    },
    rules: {
      // The compiler knows all names, and knows them better.
      'no-undef': 'off',
      '@typescript-eslint/no-floating-promises': 'error',
      '@typescript-eslint/no-misused-promises': ['error', { checksVoidReturn: false }],
      '@typescript-eslint/no-unnecessary-type-assertion': 'error',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_' }],
      'vue/multi-word-component-names': ['error', { ignores: ['Versions'] }],
      eqeqeq: ['error', 'always', { null: 'ignore' }],
    },
  },
  ...directions,
  {
    files: ['**/*.js', '**/*.mjs'],
    languageOptions: {
      globals: {
        process: 'readonly',
        Buffer: 'readonly',
        console: 'readonly',
        fetch: 'readonly',
        performance: 'readonly',
        URL: 'readonly',
        setTimeout: 'readonly',
      },
    },
  },
);
