/*
 * Draws the design base as gallery topics: colour tables, text variants and icon sets. Colours and
 * icons are read from the tables that the theme and the icon modules export, so an entry added
 * there turns up here by itself. Text variants are written out one by one and have to be added by
 * hand.
 */
import { View } from 'react-native';
import { Logo } from '@/ui/components/headers/Logo';
import { AppIconComponent, type AppIconName } from '@/ui/components/icons/AppIconComponent';
import { iconPaths } from '@/ui/components/icons/drawings';
import { icons as appIcons } from '@/ui/components/icons/icons';
import { QueltResponsiveText } from '@/ui/components/texts/QueltResponsiveText';
import { GLYPHS, type GlyphName, IconComponent, icons, QueltText, useTheme } from '@/ui/design';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';
import { Sample } from './Sample';

/**
 * `as const` keeps 'row' and 'wrap' as literal types; widened to string they wouldn't fit a View's
 * style.
 */
const wrap = { flexDirection: 'row', flexWrap: 'wrap', gap: 12 } as const;

/**
 * One tile for each entry, with its key as caption and React key, so two names for the same colour
 * get a tile each. The border keeps a tile visible when its colour equals the background.
 */
function Swatches({ colors }: { colors: Record<string, string> }) {
  // Renamed because the prop already has the name `colors`. That one is the table on show; `theme`
  // paints the borders and captions, also when the table is the app's.
  const { colors: theme } = useTheme();
  return (
    <View style={wrap}>
      {Object.entries(colors).map(([name, color]) => (
        <View key={name} style={{ width: 80, gap: 4 }}>
          <View style={{ height: 32, borderRadius: 8, borderWidth: 1, borderColor: theme.separator_non_opaque, backgroundColor: color }} />
          <QueltText Caption2Regular color={theme.labels_secondary}>
            {name}
          </QueltText>
        </View>
      ))}
    </View>
  );
}

/**
 * Both hooks are called while this JSX is built, so they belong to Colours and not to Swatches.
 * They must stay unconditional and in the same order.
 */
const Colours = () => (
  <>
    <Sample name="Kit colours">
      <Swatches colors={useTheme().colors} />
    </Sample>
    <Sample name="App colours">
      <Swatches colors={useAppTheme().colors} />
    </Sample>
  </>
);

/**
 * A variant is a boolean prop, and each component has its own spelling: a strong first title is
 * `Title1_Strong` for QueltText but `Title1_strong` for QueltResponsiveText.
 */
const Texts = () => (
  <>
    <Sample name="QueltText">
      <QueltText LargeTitle_Emphasized>Large title</QueltText>
      <QueltText Title1_Strong>Title 1 strong</QueltText>
      <QueltText Title2_Regular>Title 2</QueltText>
      <QueltText Title3_Emphasized>Title 3 emphasized</QueltText>
      <QueltText HeadlineRegular>Headline</QueltText>
      <QueltText BodyRegular>Body</QueltText>
      <QueltText BodyItalic>Body italic</QueltText>
      <QueltText CalloutRegular>Callout</QueltText>
      <QueltText SubheadRegular>Subhead</QueltText>
      <QueltText FootnoteStrong>Footnote strong</QueltText>
      <QueltText Caption1Regular>Caption 1</QueltText>
      <QueltText Caption2Emphasized>Caption 2 emphasized</QueltText>
      <QueltText>No variant</QueltText>
    </Sample>
    <Sample name="MivraText">
      <MivraText LargeTitle>Large title</MivraText>
      <MivraText Title1_medium>Title 1 medium</MivraText>
      <MivraText Title2_strong>Title 2 strong</MivraText>
      <MivraText Title3>Title 3</MivraText>
      <MivraText Headline_medium>Headline medium</MivraText>
      <MivraText Body>Body</MivraText>
      <MivraText Callout_strong>Callout strong</MivraText>
      <MivraText Subhead>Subhead</MivraText>
      <MivraText Footnote>Footnote</MivraText>
      <MivraText Caption1>Caption 1</MivraText>
    </Sample>
    <Sample name="QueltResponsiveText">
      <QueltResponsiveText Title1_strong>Title 1 strong</QueltResponsiveText>
      <QueltResponsiveText Headline>Headline</QueltResponsiveText>
      <QueltResponsiveText Body>Body that runs over more than one line, as the backup sheets have it</QueltResponsiveText>
      <QueltResponsiveText Footnote>Footnote</QueltResponsiveText>
    </Sample>
  </>
);

/**
 * App icon names come from the values of one table and the keys of another. The Set drops a name
 * found in both, which would otherwise be drawn twice under one React key: values a, b and keys b,
 * c give a, b, c.
 */
const Icons = () => (
  <>
    <Sample name="Logo">
      <View style={[wrap, { alignItems: 'center' }]}>
        <Logo width={96} height={96} />
        <Logo />
      </View>
    </Sample>
    <Sample name="App icons">
      <View style={wrap}>
        {([...new Set([...Object.values(appIcons), ...Object.keys(iconPaths)])] as AppIconName[]).map((name) => (
          <AppIconComponent key={name} name={name} />
        ))}
      </View>
    </Sample>
    <Sample name="Kit icons">
      <View style={wrap}>
        {Object.values(icons).map((name) => (
          <IconComponent key={name} name={name} />
        ))}
      </View>
    </Sample>
    <Sample name="Glyphs">
      <View style={wrap}>
        {(Object.keys(GLYPHS) as GlyphName[]).map((name) => (
          <QueltText key={name} Title2_Regular>
            {GLYPHS[name].char}
          </QueltText>
        ))}
      </View>
    </Sample>
  </>
);

/**
 * The shorthand makes each component's name its chip label, so renaming one renames its chip.
 */
export const baseTopics = { Colours, Texts, Icons };
