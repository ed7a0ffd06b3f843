#!/usr/bin/perl
# The texts for people stand in the code in English, marked as translate("Close") or "Close"_t, and their translations
# in app/assets/locales. Fails where a translation has lost a {placeholder} or the program's name, a file isn't sorted,
# or the window shows words that are neither translated nor given to as_written(); lists what isn't translated yet.
# With --list it only names the texts of the code, with --write it puts "Text<tab>Translation" lines from standard
# input into the file of the language that follows, and takes out those that the code no longer has.
use strict;
use warnings;
use utf8;
use JSON::PP;
binmode STDOUT, ':utf8';
binmode STDERR, ':utf8';

my $literal = qr/"(?:[^"\\\n]|\\.)*"/;
my $skipped = qr{R"(\w*)\(.*?\)\g{-1}"|//[^\n]*|(?<![0-9a-fA-F])'(?:[^'\\\n]|\\.)+'}s;
my $argument = qr/(?:[^(){},"]|$literal|(?<group>[({](?:[^(){}"]|$literal|(?&group))*[)}]))+/;
my $shown = qr/(?:(?:\bui::|\bchild\()text\(|\.tooltip\(|\b(?:text_button|dropdown_pill|menu_row)\($argument,
                 |\btitle_with_words\()(?:[^"();]*\?)?\s*/x;

sub placeholders { my %all = map { $_ => 1 } $_[0] =~ /(\{\w+\})/g; return sort keys %all; }

# The texts, and the places where a widget gets bare words.
sub read_code {
    my (%texts, @bare);
    for my $file (split /\n/, `git ls-files --cached --others --exclude-standard -- app background base engine ui`) {
        next if $file !~ /\.(?:h|cpp)$/ || $file =~ /_(?:test|bench|fuzz)\.cpp$/ || !-f $file;
        open my $in, '<:encoding(UTF-8)', $file or die "$file: $!";
        my $code = do { local $/; <$in> };
        while ($code =~ /$skipped|(?<call>\btranslate\(\s*)?(?<words>$literal(?:\s*$literal)*)(?<mark>_t\b)?/g) {
            next if !$+{call} && !$+{mark};
            my $text = join '', map { substr $_, 1, -1 } $+{words} =~ /$literal/g;
            $text =~ s/\\(["\\])/$1/g;
            $texts{$text} = $file if length $text;
        }
        while ($file =~ /^(?:app|ui)/ && $code =~ /$shown($literal)(?!_t\b)/g) {
            my ($words, $line) = ($+, 1 + substr($code, 0, $-[0]) =~ tr/\n//);
            push @bare, "$file:$line: translate() or as_written(): $words" if $words =~ /\pL/;
        }
    }
    return (\%texts, @bare);
}

sub json_text { my $text = JSON::PP->new->allow_nonref->encode($_[0]); return $text; }

sub file_text {
    my ($table) = @_;
    return "{\n" . join(",\n", map { '  ' . json_text($_) . ': ' . json_text($table->{$_}) } sort keys %$table) . "\n}\n";
}

sub read_table {
    my ($path) = @_;
    return ({}, '') if !-f $path;
    open my $in, '<:encoding(UTF-8)', $path or die "$path: $!";
    my $text = do { local $/; <$in> };
    my $table = eval { JSON::PP->new->decode($text) };
    die "$path is no JSON object: $@" if ref $table ne 'HASH';
    return ($table, $text);
}

my ($code, @bare) = read_code();
if (@ARGV && $ARGV[0] eq '--list') {
    print "$_\n" for sort keys %$code;
    exit;
}
if (@ARGV && $ARGV[0] eq '--write') {
    my $path = "app/assets/locales/$ARGV[1].json";
    my ($table) = read_table($path);
    binmode STDIN, ':utf8';
    while (my $line = <STDIN>) {
        chomp $line;
        my ($text, $translation) = split /\t/, $line, 2;
        $table->{$text} = $translation if defined $translation && length $translation;
    }
    delete $table->{$_} for grep { !exists $code->{$_} } keys %$table;
    open my $out, '>:encoding(UTF-8)', $path or die "$path: $!";
    print $out file_text($table);
    exit;
}

my ($faults, %missing) = (scalar @bare);
print "$_\n" for @bare;
for my $path (sort glob 'app/assets/locales/*.json') {
    my ($language) = $path =~ m{([^/]+)\.json$};
    my ($table, $text) = read_table($path);
    my $complain = sub { print "$path: $_[0]\n"; ++$faults; };
    $complain->('not sorted, or not a line for each text: perl dev.d/texts.pl --write ' . $language . ' </dev/null')
        if $text ne file_text($table);
    for my $key (sort keys %$table) {
        next $complain->("no text: $key") if ref $table->{$key};
        my @lost = grep { index($table->{$key}, $_) < 0 } placeholders($key);
        push @lost, 'Zelk' if $key =~ /Zelk/ && $table->{$key} !~ /Zelk/;
        $complain->("@lost is lost in: $key") if @lost;
    }
    push @{$missing{$_}}, $language for grep { !exists $table->{$_} } keys %$code;
}
print "not translated yet (@{$missing{$_}}): $_\n" for sort keys %missing;
exit($faults ? 1 : 0);
